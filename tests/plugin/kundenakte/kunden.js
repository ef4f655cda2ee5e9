for (const { nummer, firma, ort, auftrag } of KUNDEN) {
  const zeile = document.getElementById("kunden").insertRow();
  for (const wert of [nummer, firma, ort, auftrag]) zeile.insertCell().textContent = wert;
}
