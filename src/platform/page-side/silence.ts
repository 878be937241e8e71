/**
 * Runs before the scripts of a page that nobody sees, in their own world: the debugger can't mute a
 * page. Sound that the page works with stays as it is; it only never reaches the speakers. A page that is
 * shown at times is heard then: it is told by an event whose name no script of the page can know.
 */
declare const hearing: { event: string } | undefined;

(() => {
  const { AudioContext, HTMLMediaElement } = window;
  let isHeard = false;
  const contexts = new Set<WeakRef<AudioContext>>();
  const speakerOf = () => (isHeard ? "" : { type: "none" as const });
  window.AudioContext = new Proxy(AudioContext, {
    construct(made, [options], as) {
      const own = isHeard ? {} : { sinkId: speakerOf() };
      const context = Reflect.construct(made, [{ ...options, ...own }], as);
      if (typeof hearing !== "undefined") contexts.add(new WeakRef(context));
      return context;
    },
  });
  AudioContext.prototype.constructor = window.AudioContext;

  /** What an audio context takes its sound from would be silent there too. */
  const heardByContext = new WeakSet<HTMLMediaElement>();
  const { createMediaElementSource } = AudioContext.prototype;
  AudioContext.prototype.createMediaElementSource = function (element) {
    const source = createMediaElementSource.call(this, element);
    heardByContext.add(element);
    element.muted = false;
    return source;
  };

  /** All that has played, in the document or not. */
  const played = new Set<WeakRef<HTMLMediaElement>>();
  const known = new WeakSet<HTMLMediaElement>();
  /** Those that would be heard, if anybody saw the page. */
  const silenced = new Set<HTMLMediaElement>();
  const silence = (element: HTMLMediaElement) => {
    if (typeof hearing !== "undefined" && !known.has(element)) {
      known.add(element);
      played.add(new WeakRef(element));
    }
    if (isHeard || heardByContext.has(element)) return;
    if (typeof hearing !== "undefined" && !element.muted) silenced.add(element);
    element.muted = true;
  };
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    silence(this);
    return play.call(this);
  };
  // One that plays by itself.
  window.addEventListener("play", ({ target }) => silence(target as HTMLMediaElement), true);

  if (typeof hearing === "undefined") return;
  for (const heard of [true, false]) {
    window.addEventListener(`${hearing.event}-${heard}`, () => {
      isHeard = heard;
      for (const ref of contexts) {
        const context = ref.deref() as { setSinkId?(id: unknown): Promise<void> } | undefined;
        if (context) context.setSinkId?.(speakerOf()).catch(() => {});
        else contexts.delete(ref);
      }
      for (const element of heard ? silenced : []) element.muted = false;
      if (heard) silenced.clear();
      for (const ref of played) {
        const element = ref.deref();
        if (!element) played.delete(ref);
        else if (!element.paused) silence(element);
      }
    });
  }
})();
