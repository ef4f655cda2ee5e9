export { neuerTerminHier } from "./aktionen";
export { geheZu } from "./blick";
export { Kalender } from "./Kalender";
export { Kalenderkopf } from "./Kalenderkopf";
export { Kalenderspalte } from "./Kalenderspalte";
export { tagVon } from "./tage";
export { ladeVoraus } from "./vorrat";
