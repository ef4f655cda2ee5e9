export { neuerTerminHier } from "./aktionen";
export { terminAus } from "./editor";
export { Kalender } from "./Kalender";
export { Kalenderkopf } from "./Kalenderkopf";
export { Kalenderspalte } from "./Kalenderspalte";
