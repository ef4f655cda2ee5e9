export { Kalender } from "./Kalender";
export { Kalenderspalte } from "./Kalenderspalte";
