const quotePrefix = /^(?: {0,3}> ?)*/;
const listItem = /^([ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+)\S/;
const loneFormula = /^MATHPH\d+X\s*$/;
const anyLoneFormula = /^[ >]*MATHPH\d+X[^\S\n]*$/m;

/** Indents a display formula that follows a list item at the line's start, so that it stays in the item. */
export function indentListMath(text: string): string {
  if (!anyLoneFormula.test(text)) return text;
  let column = 0;
  let fenced = false;
  const lines = text.split('\n').map((line) => {
    const prefix = quotePrefix.exec(line)?.[0] ?? '';
    const rest = line.slice(prefix.length);
    if (/^\s*(?:```|~~~)/.test(rest)) fenced = !fenced;
    else if (!fenced && rest.trim()) {
      const item = listItem.exec(rest);
      if (item) column = (item[1] as string).length;
      else if (column > 0 && loneFormula.test(rest)) return prefix + ' '.repeat(column) + rest;
      else if (!/^\s/.test(rest)) column = 0;
    }
    return line;
  });
  return lines.join('\n');
}
