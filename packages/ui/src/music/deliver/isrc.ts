/**
 * Normalises a typed recording code to twelve characters or names the first rule it breaks.
 * checkIsrc trims and uppercases the text, then withoutPrefix and joined strip the label and
 * hyphens before the parts are tested in order.
 */
export type IsrcProblem = 'hyphen' | 'length' | 'country' | 'registrant' | 'digits';
export type IsrcCheck = { ok: true; compact: string } | { ok: false; why: IsrcProblem };

/** "ISRC" before the code, with or without something between them. */
function withoutPrefix(text: string): string {
  if (!text.startsWith('ISRC')) return text;
  const rest = text.slice(4);
  if (/^[\s:=]/.test(rest)) return rest.replace(/^[\s:=]+/, '');
  // Without a separator, the prefix goes only if exactly twelve characters remain.
  return rest.length === 12 ? rest : text;
}

function joined(text: string): string | null {
  const pieces = text.split('-');
  if (pieces.length === 1) return text;
  // Hyphens must be complete or absent: US-S1Z-9900001 has lengths 2,3,7 and is refused.
  return pieces.map(({ length }) => length).join() === '2,3,2,5' ? pieces.join('') : null;
}

/** Checks an International Standard Recording Code as people write it. */
export function checkIsrc(typed: string): IsrcCheck {
  const compact = joined(withoutPrefix(typed.trim().toUpperCase()));
  const problem = (why: IsrcProblem): IsrcCheck => ({ ok: false, why });
  if (compact === null) return problem('hyphen');
  if (compact.length !== 12) return problem('length');
  if (!/^[A-Z]{2}/.test(compact)) return problem('country');
  if (!/^..[A-Z0-9]{3}/.test(compact)) return problem('registrant');
  if (!/[0-9]{7}$/.test(compact)) return problem('digits');
  return { ok: true, compact };
}
