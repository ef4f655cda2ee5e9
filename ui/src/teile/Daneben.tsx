import "./Daneben.css";

/**
 * Lies over the whole window, below a menu or the like that follows it: the click beside that closes it, and does
 * nothing else.
 */
export function Daneben({ onSchliessen }: { onSchliessen: () => void }) {
  return (
    <div
      className="qd-daneben"
      // What is open has the focus until it closes, and gives it back then.
      onMouseDown={(e) => e.preventDefault()}
      onClick={onSchliessen}
      onContextMenu={(e) => {
        e.preventDefault();
        onSchliessen();
      }}
    />
  );
}
