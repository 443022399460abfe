/**
 * Works through the items, also those added meanwhile, so many at a time. After a failure nothing more is begun, and
 * it is thrown when all that was begun has ended.
 */
export function inParallel<Item>(
  items: readonly Item[],
  most: number,
  work: (item: Item) => Promise<void>,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const failures: unknown[] = [];
    let [next, running] = [0, 0];
    function ended(): void {
      running--;
      fill();
    }
    function fill(): void {
      for (; failures.length === 0 && running < most && next < items.length; running++)
        work(items[next++]!).then(ended, (error) => {
          failures.push(error);
          ended();
        });
      if (running > 0) return;
      if (failures.length > 0) reject(failures[0]);
      else resolve();
    }
    fill();
  });
}
