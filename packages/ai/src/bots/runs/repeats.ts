/** How often the same call may have the same result, one time after the other. */
const IN_A_ROW = 6;
/** So many calls, all among the same few and with the results of before, lead nowhere. */
const IN_TURN = 60;
const FEW = 4;
/** Whoever waits for something between its looks takes longer. */
const HURRY = 10 * 60_000;

/** Takes each call with its result, and tells when a run only repeats itself. */
export function createRepeats(now: () => number): (call: string) => boolean {
  const latest: { call: string; at: number }[] = [];
  return (call) => {
    latest.push({ call, at: now() });
    if (latest.length > IN_TURN) latest.shift();
    if (latest.length >= IN_A_ROW && latest.slice(-IN_A_ROW).every((one) => one.call === call)) return true;
    return (
      latest.length === IN_TURN &&
      latest.at(-1)!.at - latest[0]!.at < HURRY &&
      new Set(latest.map((one) => one.call)).size <= FEW
    );
  };
}
