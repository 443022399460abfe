/** At most one call in each period; the last one comes late, but it comes. */
export function throttled(fire: () => void, period: number): () => void {
  let isWaiting = false;
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      fire();
    }, period).unref();
  };
}
