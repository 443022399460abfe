/**
 * Tells for how long this thread has worked without a pause at the most, since it was last asked. In milliseconds of its
 * processor time: by the clock, a busy machine would count the work of others.
 */
export function watchStalls(): () => number {
  const used = () => {
    const { user, system } = process.threadCpuUsage();
    return (user + system) / 1000;
  };
  let last = used();
  let longest = 0;
  setInterval(() => {
    const now = used();
    longest = Math.max(longest, now - last);
    last = now;
  }, 1).unref();
  return () => {
    const found = longest;
    longest = 0;
    return found;
  };
}
