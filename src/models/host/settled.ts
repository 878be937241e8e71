/**
 * What a filter remembers long after its sound has ended is nothing: the processor is many times
 * slower with the tiniest numbers.
 */
export const settled = (memory: number) => (Math.abs(memory) < 1e-30 ? 0 : memory);
