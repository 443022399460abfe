const strokeTexts = new WeakMap<object, string>();

function textOf(value: unknown): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) return `[${value.map(textOf).join(',')}]`;
  if ('pts' in value) {
    const text = strokeTexts.get(value) ?? JSON.stringify(value);
    strokeTexts.set(value, text);
    return text;
  }
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${textOf(member)}`).join(',')}}`;
}

/** The same text as `inkText`, for a document that is saved after every stroke: each stroke is written out once. */
export const fileText = (document: object): string => `${textOf(document)}\n`;
