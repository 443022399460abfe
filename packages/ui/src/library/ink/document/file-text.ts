const strokeTexts = new WeakMap<object, string>();

/** Adds the pieces of a value's text. They are joined only once, since each join copies all strokes. */
function write(value: unknown, pieces: string[]): void {
  if (typeof value !== 'object' || value === null) pieces.push(JSON.stringify(value) ?? 'null');
  else if (Array.isArray(value)) {
    pieces.push('[');
    for (const [at, element] of value.entries()) {
      if (at > 0) pieces.push(',');
      write(element, pieces);
    }
    pieces.push(']');
  } else if ('pts' in value) {
    if (!strokeTexts.has(value)) strokeTexts.set(value, JSON.stringify(value));
    pieces.push(strokeTexts.get(value)!);
  } else {
    const members = Object.entries(value).filter(([, member]) => member !== undefined);
    pieces.push('{');
    for (const [at, [key, member]] of members.entries()) {
      pieces.push(`${at > 0 ? ',' : ''}${JSON.stringify(key)}:`);
      write(member, pieces);
    }
    pieces.push('}');
  }
}

/** The same text as `inkText`, for a document that is saved after every stroke: each stroke is written out once. */
export function fileText(document: object): string {
  const pieces: string[] = [];
  write(document, pieces);
  pieces.push('\n');
  return pieces.join('');
}
