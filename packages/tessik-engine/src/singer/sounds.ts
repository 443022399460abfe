/** Reads names with their sounds, `ai a i; an a n`. */
export function soundTable<Sound extends string>(text: string): Map<string, Sound[]> {
  const rows = text.split(/[;\n]/).map((row) => row.trim().split(' '));
  return new Map(rows.map(([name, ...sounds]) => [name, sounds as Sound[]]));
}
