/**
 * Poses parts of a page by time alone. A move is what a selector finds, its styles before and after as
 * numbers with their units, and from when to when in seconds.
 */
window.animation = {
  timeline(moves) {
    const ease = (done) => 1 - (1 - done) ** 3;
    const mixed = (before, after, done) => {
      const numbers = after.match(/-?[\d.]+/g).map(Number);
      return before.replace(/-?[\d.]+/g, (number) => {
        return Number(number) + (numbers.shift() - Number(number)) * done;
      });
    };
    return {
      seek(t) {
        for (const { target, from, to, start, end } of moves) {
          const done = ease(Math.min(1, Math.max(0, (t - start) / (end - start))));
          for (const element of document.querySelectorAll(target)) {
            for (const name of Object.keys(from)) {
              element.style[name] = mixed(from[name], to[name], done);
            }
          }
        }
      },
    };
  },
};
