/**
 * Runs before the scripts of a page that nobody sees, in their own world: the debugger can't mute a
 * page. Sound that the page works with stays as it is; it only never reaches the speakers.
 */
(() => {
  const { AudioContext, HTMLMediaElement } = window;
  const noSpeaker = { sinkId: { type: "none" } };
  window.AudioContext = new Proxy(AudioContext, {
    construct: (made, [options], as) => Reflect.construct(made, [{ ...options, ...noSpeaker }], as),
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

  const silence = (element: HTMLMediaElement) => {
    if (!heardByContext.has(element)) element.muted = true;
  };
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    silence(this);
    return play.call(this);
  };
  // One that plays by itself.
  window.addEventListener("play", ({ target }) => silence(target as HTMLMediaElement), true);
})();
