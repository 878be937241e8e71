/**
 * Hears an event after the page's own listeners, which may have dealt with it: who is added last is
 * called last.
 */
export function afterPage<K extends keyof WindowEventMap>(
  kind: K,
  listener: (event: WindowEventMap[K]) => void,
) {
  const moveToEnd = () => {
    window.removeEventListener(kind, listener);
    window.addEventListener(kind, listener);
  };
  window.addEventListener(kind, moveToEnd, true);
}
