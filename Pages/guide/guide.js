// One address serves the tips and, with "feedbackMode", the survey about one of them.

const query = new URLSearchParams(location.search);
if (query.has("feedbackMode")) (await import("./survey.js")).showSurvey(query.get("insightId"));
else (await import("./tips.js")).showTips({ samples: query.has("devMode") });
