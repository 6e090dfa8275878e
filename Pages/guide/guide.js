// This page shows the tips or, with "feedbackMode" in its address, the survey about one tip.

const query = new URLSearchParams(location.search);
if (query.has("feedbackMode")) (await import("./survey.js")).showSurvey(query.get("insightId"));
else (await import("./tips.js")).showTips({ samples: query.has("devMode") });
