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

/**
 * The same for an event that the page's listeners may also stop on its way, as those of links do in rows that can
 * be pressed themselves: it is heard there.
 */
export function afterAll<K extends keyof WindowEventMap>(
  kind: K,
  listener: (event: WindowEventMap[K]) => void,
) {
  const hear = (event: Event) => {
    // By its old name this says whether the event goes no further.
    const isStopped = event.cancelBubble;
    if (isStopped || event.currentTarget === window) listener(event as WindowEventMap[K]);
  };
  const follow = (event: Event) => {
    const way = event.composedPath();
    for (const place of way) place.addEventListener(kind, hear);
    setTimeout(() => {
      for (const place of way) place.removeEventListener(kind, hear);
    });
  };
  window.addEventListener(kind, follow, true);
}
