// Readers for JSON that a script has written, whose fields may be missing or of another kind.

/** JSON that a script has written; undefined for no output at all. */
export function parseOutput(output: string): unknown {
  const text = output.replace(/^\ufeff/, '').trim();
  return text ? JSON.parse(text) : undefined;
}

export const textOf = (value: unknown): string => String(value ?? '');

export const numberOf = (value: unknown): number => {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
};
