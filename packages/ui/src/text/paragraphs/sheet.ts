/**
 * Builds one stylesheet on the first call, from its own rules and those of the document that
 * mention KaTeX, and returns the same sheet from then on. Styles added to the document later are
 * not taken in.
 */
const OWN_RULES = `
:host { display: block; }
.t { margin: 0.25em 0 0.75em; line-height: inherit; }
.t.dim { opacity: 0.6; }
.t.loading { opacity: 0.4; }
.t.loading::after { content: '…'; }
.t.alone { margin: 0; }
:host([inline]), :host([inline]) .t { display: inline; }
:host([inline]) .t:not(.alone) { margin-inline-start: 0.4em; }
.a { color: var(--accent, #2563eb); }
code, kbd, samp { font-family: var(--mono, ui-monospace, monospace); font-size: 0.9em; }`;

let sheet: CSSStyleSheet | undefined;

/**
 * Font faces are left out: they count only in the document's own sheets, and shadow roots can use
 * those fonts.
 */
function mathRules({ cssRules }: CSSStyleSheet): string[] {
  return [...cssRules]
    .filter((rule) => !(rule instanceof CSSFontFaceRule) && rule.cssText.includes('katex'))
    .map(({ cssText }) => cssText);
}

/** The look of translations, whose shadow roots the document's own rules for formulas don't reach. */
export function translationSheet(): CSSStyleSheet {
  if (sheet) return sheet;
  const rules = [OWN_RULES];
  for (const other of document.styleSheets) {
    try {
      rules.push(...mathRules(other));
    } catch {
      // It is of another origin.
    }
  }
  sheet = new CSSStyleSheet();
  sheet.replaceSync(rules.join('\n'));
  return sheet;
}
