/** Characters kept of one command's output; the oldest go first. */
const KEPT = 1_000_000;
/** Characters in which the last lines are looked for. */
const TAIL = 200_000;

const terminalCodes = /\u001b\[[0-?]*[ -/]*[@-~]/g;

function linesOf(text: string): string[] {
  const lines = text.replace(terminalCodes, '').split(/\r\n?|\n/);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/** The latest output of a command. Positions count from its very start, also when that is no longer kept. */
export function createOutput() {
  let text = '';
  let dropped = 0;
  /** Where the line begins that has not ended yet. */
  let openLine = 0;

  const from = (position: number) => text.slice(Math.max(0, position - dropped));

  return {
    /** Gives the position of the first line that the chunk belongs to. */
    add(chunk: string): number {
      const first = openLine;
      const lastEnd = Math.max(chunk.lastIndexOf('\n'), chunk.lastIndexOf('\r'));
      if (lastEnd >= 0) openLine = dropped + text.length + lastEnd + 1;
      text += chunk;
      if (text.length > 2 * KEPT) {
        dropped += text.length - KEPT;
        text = text.slice(-KEPT);
      }
      return first;
    },
    end: (): number => dropped + text.length,
    isKept: (position: number): boolean => position >= dropped,
    linesFrom: (position: number): string[] => linesOf(from(position)),
    lastLines: (count: number): string[] => linesOf(text.slice(-TAIL)).slice(-Math.max(1, count)),
  };
}

export type Output = ReturnType<typeof createOutput>;
