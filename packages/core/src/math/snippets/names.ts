// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
/** "psi" also stands inside other letters' names, which must be typed to their end. */
const greek =
  'alpha|beta|gamma|Gamma|delta|Delta|varepsilon|epsilon|zeta|eta|vartheta|theta|Theta|iota|kappa|lambda|Lambda|mu|nu|' +
  'xi|Xi|varpi|pi|Pi|varrho|rho|varsigma|sigma|Sigma|tau|upsilon|Upsilon|varphi|phi|Phi|chi|(?<![eu])psi|Psi|omega|Omega';

const symbols =
  'hbar|ell|nabla|infty|partial|parallel|perp|square|star|oplus|ominus|otimes|oslash|odot|cdot|times|vee|wedge|land|' +
  'lor|neg|bigcup|bigcap|cup|cap|subseteq|subset|supseteq|supset|setminus|emptyset|nexists|exists|forall|impliedby|' +
  'implies|iff|mapsto|mid|equiv|approx|simeq|propto|leq|geq|neq|aleph|therefore|because';

const accents = 'hat|dot|ddot|bar|vec|tilde|underline|overline|widehat|widetilde';

const macros: Record<string, string> = { GREEK: greek, SYMBOL: symbols, ACCENT: accents };

/** A pattern's source with `${GREEK}`, `${SYMBOL}` and `${ACCENT}` written out. */
export const withNames = (source: string): string =>
  source.replace(/\$\{([A-Z]+)\}/g, (whole, name) => (Object.hasOwn(macros, name) ? `(?:${macros[name]})` : whole));
