// The form and the list of messages that both demo pages have.

export function log(text) {
    const line = document.createElement("li");
    line.textContent = text;
    document.getElementById("log").prepend(line);
}

export function onSend(send) {
    const form = document.forms[0];
    form.addEventListener("submit", (event) => {
        event.preventDefault();
        if (form.text.value) send(form.text.value);
        form.reset();
    });
}
