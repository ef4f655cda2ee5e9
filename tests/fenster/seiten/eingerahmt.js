// Runs only when a foreign frame manages to show a page of the program.
await fetch("aufruf://localhost/protokoll_marke", { method: "POST", body: '{"text":"von fremd eingerahmt"}' });
