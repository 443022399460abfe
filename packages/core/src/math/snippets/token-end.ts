const sizing = /^\\(?:right|[bB]igg?r?)$/;
const closing = /^\\(?:\}|rangle|rvert|rVert|rbrace|rbrack|rceil|rfloor|rgroup|rmoustache|rrbracket)$/;

/** The offset just after the next closing bracket in the text after the cursor. */
export function mathTokenEnd(after: string): number | null {
  const token = /\\(?:[A-Za-z]+|[\s\S])|[)\]}]/g;
  for (let found = token.exec(after); found; found = token.exec(after)) {
    const end = found.index + found[0].length;
    if (found[0][0] !== '\\' || closing.test(found[0])) return end;
    if (sizing.test(found[0])) {
      const next = /^\s*(?:\\(?:[A-Za-z]+|[\s\S])|[\s\S])?/.exec(after.slice(end))!;
      return end + next[0].length;
    }
  }
  return null;
}
