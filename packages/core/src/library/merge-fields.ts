const isSame = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

/** Their record with the fields that I changed since `base`. */
export function mergeFields<Fields extends object>(base: Fields, theirs: Fields, mine: Fields): Fields {
  const merged = { ...theirs } as Record<string, unknown>;
  const [before, after] = [base as Record<string, unknown>, mine as Record<string, unknown>];
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (isSame(before[key], after[key])) continue;
    if (after[key] === undefined) delete merged[key];
    else merged[key] = after[key];
  }
  return merged as Fields;
}
