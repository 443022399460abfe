const fence = /^([\s>]*)(`{3,}(?=[^`]*$)|~{3,})(.*)$/;

export interface FenceLine {
  /** Blanks and quote signs before it. */
  prefix: string;
  run: string;
  info: string;
}

export function fenceOf(line: string): FenceLine | undefined {
  const match = fence.exec(line);
  return match ? { prefix: match[1] as string, run: match[2] as string, info: (match[3] as string).trim() } : undefined;
}

/** The fence that is open at the end of the lines. */
export function openFence(lines: readonly string[]): FenceLine | undefined {
  let open: FenceLine | undefined;
  for (const line of lines) {
    const found = fenceOf(line);
    if (!open) open = found;
    else if (found && !found.info && found.run[0] === open.run[0] && found.run.length >= open.run.length) {
      open = undefined;
    }
  }
  return open;
}
