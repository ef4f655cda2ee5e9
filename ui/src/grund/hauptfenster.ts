/** Only there are the main views to go to. */
export function imHauptfenster(): boolean {
  return !new URLSearchParams(location.search).has("fenster");
}
