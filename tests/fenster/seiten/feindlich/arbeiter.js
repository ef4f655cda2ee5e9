const datei = new Blob(["x"]);
Promise.allSettled([
  fetch("aufruf://localhost/fassung", { method: "POST", body: "{}" }),
  fetch("plugboese://localhost/x", { method: "POST", body: datei }),
  fetch("NETZ/arbeiter"),
]).then((e) => postMessage(e.map((jedes) => jedes.status).join(" ")));
