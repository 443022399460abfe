/** TeX commands that begin like a JSON escape: `\frac` would otherwise read as a form feed and "rac". */
const texWords = new Set(
  (
    'backslash backsim backprime bar barwedge because begin beta beth between big Big bigg bigcap bigcirc bigcup bigg ' +
    'biggl biggr bigl bigm bigodot bigoplus bigotimes bigr bigsqcup bigstar bigtriangledown bigtriangleup biguplus ' +
    'bigvee bigwedge binom bf bfseries blacklozenge blacksquare blacktriangle blacktriangledown blacktriangleleft ' +
    'blacktriangleright bm bmod bold boldsymbol bot bowtie bowtie box boxdot boxed boxminus boxplus boxtimes bra brace ' +
    'brack braket breve bullet bumpeq bcancel ' +
    'fallingdotseq fbox fcolorbox flat footnotesize forall frac frak framebox frown ' +
    'nabla natural ncong ne nearrow neg neq newcommand newline nexists ngeq ngeqq ngeqslant ngtr ni nleftarrow ' +
    'nleftrightarrow nleq nleqq nleqslant nless nmid nobreak noindent nolimits nonumber normalsize not notag notin ' +
    'notni nparallel nprec npreceq nrightarrow nshortmid nshortparallel nsim nsubseteq nsubseteqq nsucc nsucceq ' +
    'nsupseteq nsupseteqq ntriangleleft ntrianglelefteq ntriangleright ntrianglerighteq nu nvdash nvDash nwarrow ' +
    'raisebox rangle rarr ratio rbrace rbrack rceil Re real reals ref restriction rfloor rgroup rho right rightarrow ' +
    'rightarrowtail rightharpoondown rightharpoonup rightleftarrows rightleftharpoons rightrightarrows ' +
    'rightsquigarrow rightthreetimes risingdotseq rlap rm rmoustache rq rtimes rule rvert rVert ' +
    'tag tan tanh tau tbinom text textbf textcolor textit textmd textnormal textrm textsc textsf textstyle texttt ' +
    'textup tfrac tg th therefore theta thetasym thickapprox thicksim thickspace thinspace tilde times tiny to top ' +
    'triangle triangledown triangleleft trianglelefteq triangleq triangleright trianglerighteq tt twoheadleftarrow ' +
    'twoheadrightarrow'
  ).split(' '),
);

const escapeOf = /u[0-9a-fA-F]{4}|[\\"/]/y;
const letters = /[A-Za-z]+/y;

/** JSON text whose strings hold TeX with single backslashes, with those backslashes doubled so that it parses. */
export function repairJsonEscapes(json: string): string {
  let out = '';
  let inString = false;
  for (let at = 0; at < json.length; at++) {
    const char = json[at]!;
    out += char;
    // An escaped quote inside a string never gets here, because the loop jumps over a kept escape;
    // otherwise it would end the string too early.
    if (char === '"') inString = !inString;
    if (!inString || char !== '\\') continue;
    escapeOf.lastIndex = at + 1;
    // For `\frac` neither test holds, so the backslash is doubled. For `\\frac` the second
    // backslash is kept as an escape, so TeX that is already doubled stays as it is.
    const kept = escapeOf.exec(json)?.[0] ?? (isControlEscape(json, at + 1) ? json[at + 1]! : null);
    out += kept ?? '\\';
    // Skips what was kept, so the second half of `\\` can't open an escape of its own.
    at += kept?.length ?? 0;
  }
  return out;
}

/**
 * Looks up the whole run of letters: `\nu` is TeX, while `\nThe` gives `nThe`, which is no listed
 * command, and stays a line break.
 */
function isControlEscape(json: string, at: number): boolean {
  if (!/[bfnrt]/.test(json[at] ?? '')) return false;
  letters.lastIndex = at;
  // The test above found a letter here, so this match can't be null.
  return !texWords.has(letters.exec(json)![0]);
}
