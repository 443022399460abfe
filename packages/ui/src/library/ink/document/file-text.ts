const strokeTexts = new WeakMap<object, string>();

/** The same text as `inkText`, for a document that is saved after every stroke: each stroke is written out once. */
export function fileText(document: object): string {
  let text = '';
  // Adding to one string is twice as fast as joining the pieces in the end.
  const write = (value: unknown): void => {
    if (typeof value !== 'object' || value === null) text += JSON.stringify(value) ?? 'null';
    else if (Array.isArray(value)) {
      text += '[';
      for (const [at, element] of value.entries()) {
        if (at > 0) text += ',';
        write(element);
      }
      text += ']';
    } else if ('pts' in value) {
      if (!strokeTexts.has(value)) strokeTexts.set(value, JSON.stringify(value));
      text += strokeTexts.get(value)!;
    } else {
      const members = Object.entries(value).filter(([, member]) => member !== undefined);
      text += '{';
      for (const [at, [key, member]] of members.entries()) {
        text += `${at > 0 ? ',' : ''}${JSON.stringify(key)}:`;
        write(member);
      }
      text += '}';
    }
  };
  write(document);
  return `${text}\n`;
}
