/*
 * Writes formulas as LaTeX. `nodesToTex` walks a list of nodes, gathers letters of a text font
 * into words and hands other nodes to `nodeToTex`, which writes a node's structure and calls
 * `nodesToTex` again for fractions, radicals and scripts. Single characters end in `charToTex`,
 * which looks them up in the tables. A symbol's command is followed by a blank, which keeps it
 * apart from the next letter.
 */
import type { Alphabet } from './fonts.ts';

/** One character of a line, with what a formula has built around it. */
export interface FormulaNode {
  /**
   * Empty in a node that only carries scripts, such as a detached footnote mark; it is then
   * written as `{}`.
   */
  c: string;
  f?: Alphabet;
  /** It is set in a math font, or is part of a formula's structure. */
  math?: boolean;
  /** A large operator or delimiter. */
  big?: boolean;
  frac?: { n: FormulaNode[]; d: FormulaNode[] };
  /** What stands under a radical sign, or under a line when `c` is none. */
  under?: FormulaNode[];
  /** The lower and the upper limit or script. */
  lo?: FormulaNode[];
  hi?: FormulaNode[];
  /** Combining marks. */
  acc?: string[];
}

/** From words that each begin with a character, followed by its command's name. */
const commands = (words: string): Map<string, string> =>
  new Map(words.split(/\s+/).map((word) => [word[0]!, `\\${word.slice(1)}`]));

const SYMBOLS = commands(`αalpha βbeta γgamma δdelta ϵepsilon εvarepsilon ζzeta ηeta θtheta ϑvartheta ιiota κkappa
  λlambda μmu \u00b5mu νnu ξxi πpi ϖvarpi ρrho ϱvarrho σsigma ςvarsigma τtau υupsilon ϕphi φvarphi χchi ψpsi ωomega
  ΓGamma ΔDelta \u2206Delta ΘTheta ΛLambda ΞXi ΠPi ΣSigma ΥUpsilon ΦPhi ΨPsi ΩOmega \u2126Omega
  ·cdot ⋅cdot ×times ∗ast ÷div ⋄diamond ±pm ∓mp ⊕oplus ⊖ominus ⊗otimes ⊘oslash ⊙odot ◯bigcirc ∘circ ◦circ ∙bullet
  •bullet ⋆star ≍asymp ≡equiv ⊆subseteq ⊇supseteq ≤leq ≥geq ⩽leqslant ⩾geqslant ⪯preceq ⪰succeq ∼sim ≈approx ≅cong
  ≠neq ⊂subset ⊃supset ≪ll ≫gg ≺prec ≻succ ≃simeq ∝propto ←leftarrow →to ↑uparrow ↓downarrow ↔leftrightarrow
  ↗nearrow ↘searrow ↖nwarrow ↙swarrow ⇐Leftarrow ⇒Rightarrow ⇑Uparrow ⇓Downarrow ⇔Leftrightarrow ↕updownarrow
  ⇕Updownarrow ↦mapsto ′prime ∞infty ∈in ∉notin ∋ni △triangle ▽bigtriangledown ∀forall ∃exists ¬neg ∅emptyset ℜRe
  ℑIm ⊤top ⊥perp ℵaleph ∪cup ∩cap ⊎uplus ∧wedge ∨vee ⊢vdash ⊣dashv ⌊lfloor ⌋rfloor ⌈lceil ⌉rceil ⟨langle ⟩rangle
  \u2329langle \u232arangle ‖Vert ∥Vert ∣mid ≀wr √surd ⨿amalg ∇nabla ⊔sqcup ⊓sqcap ⊑sqsubseteq ⊒sqsupseteq †dagger
  ‡ddagger ∂partial ℓell ℏhbar ℘wp ıimath ȷjmath …ldots ⋯cdots □square ∠angle ∑sum ∏prod ∫int`);
/**
 * Asked only for nodes that are `big`: a plain ⊕ is `\oplus` from `SYMBOLS`, a big one
 * `\bigoplus`.
 */
const BIG_OPERATORS = commands(`∑sum ∏prod ∐coprod ∫int ∬iint ∮oint ⋃bigcup ⋂bigcap ⊎biguplus ⋀bigwedge ⋁bigvee
  ⊙bigodot ⊕bigoplus ⊗bigotimes ⨀bigodot ⨁bigoplus ⨂bigotimes`);
const NEGATIONS = commands('=neq ∈notin <nless >ngtr ≤nleq ≥ngeq ⊆nsubseteq ⊇nsupseteq ∼nsim |nmid ∃nexists');
const ACCENTS = commands(`\u0300grave \u0301acute \u0302hat \u0303tilde \u0304bar \u0306breve \u0307dot \u0308ddot
  \u030amathring \u030ccheck \u20d7vec`);
const ALPHABETS = { bb: 'mathbb', frak: 'mathfrak', scr: 'mathscr', cal: 'mathcal', bf: 'mathbf' };
const ESCAPES: Record<string, string> = { '\\': '\\setminus ', '~': '\\sim ', '−': '-' };

/** Names that are set upright in formulas. */
export const FUNCTION_NAME =
  /^(?:(?:arc)?(?:sin|cos|tan)|sinh|cosh|tanh|cot|sec|csc|exp|log|ln|lim|max|min|sup|inf|det|dim|ker|deg|gcd|arg|Pr)$/;

export const isBigOperator = (character: string): boolean => BIG_OPERATORS.has(character);

export function charToTex(character: string, alphabet?: Alphabet): string {
  // NFKC makes plain letters of styled ones, such as x of 𝑥, but it would also fold ϕ into φ and
  // so write `\varphi` for `\phi`. Characters with a command of their own are therefore looked up
  // first.
  const c = SYMBOLS.has(character) ? character : character.normalize('NFKC');
  const symbol = SYMBOLS.get(c);
  if (alphabet === 'bf' && /^\p{Script=Greek}$/u.test(c)) return `\\boldsymbol{${symbol ?? c}}`;
  if (symbol) return `${symbol} `;
  // What the alphabet doesn't cover falls through and is written plainly: a bold 2 is just `2`.
  const hasLetter = alphabet === 'cal' || alphabet === 'scr' ? /^[A-Z]$/ : /^[A-Za-z]$/;
  if (alphabet === 'bb' && c === 'k') return '\\Bbbk ';
  if (alphabet && hasLetter.test(c)) return `\\${ALPHABETS[alphabet]}{${c}}`;
  return c.replace(/[{}%#&$_^\\~−]/g, (sign) => ESCAPES[sign] ?? `\\${sign}`);
}

/**
 * Gives an empty string for missing or empty lists, so `nodesToTex` can also use it to ask whether
 * a node has scripts.
 */
const scripts = ({ lo, hi }: FormulaNode): string =>
  (lo?.length ? `_{${nodesToTex(lo)}}` : '') + (hi?.length ? `^{${nodesToTex(hi)}}` : '');

export function nodeToTex(node: FormulaNode): string {
  const { c, f, big, frac, under, acc = [] } = node;
  if (frac) return `\\frac{${nodesToTex(frac.n)}}{${nodesToTex(frac.d)}}${scripts(node)}`;
  if (under) return `\\${c === '√' ? 'sqrt' : 'overline'}{${nodesToTex(under)}}${scripts(node)}`;
  if (big && isBigOperator(c)) return `${BIG_OPERATORS.get(c)}${scripts(node)} `;
  let tex = c ? charToTex(c, f) : '{}';
  for (const mark of acc) {
    // A slash laid over the sign. `=` becomes `\neq`, which replaces what was written so far; a
    // sign without a negated form gets `\not` in front.
    if (mark === '\u0338') tex = NEGATIONS.has(c) ? `${NEGATIONS.get(c)} ` : `\\not ${tex}`;
    else if (ACCENTS.has(mark)) tex = `${ACCENTS.get(mark)}{${tex.trim()}}`;
  }
  // The blank after a command must go before scripts are added: α with a lower i gives
  // `\alpha_{i}`.
  return node.lo || node.hi ? tex.trim() + scripts(node) : tex;
}

const isTextLetter = (node: FormulaNode | undefined): boolean => Boolean(node && !node.math && /\p{L}/u.test(node.c));

/** A formula in LaTeX. Words in a text font become function names or text. */
export function nodesToTex(nodes: FormulaNode[]): string {
  let tex = '';
  for (let at = 0; at < nodes.length; at++) {
    const from = at;
    if (!isTextLetter(nodes[at])) {
      tex += nodeToTex(nodes[at]!);
      continue;
    }
    // A letter with scripts ends its word, so that they stay with it. When the n of "sin" carries
    // a 2 and x follows, the word is "sin", written `\sin^{2}`, and x begins anew.
    while (isTextLetter(nodes[at + 1]) && !scripts(nodes[at]!)) at++;
    const word = nodes.slice(from, at + 1).map(({ c }) => c);
    const [name, last] = [word.join(''), nodes[at]!];
    // LaTeX ignores blanks in math mode, so those beside a word are written inside its `\text`.
    const blank = (node: FormulaNode | undefined) => (node?.c === ' ' ? ' ' : '');
    if (FUNCTION_NAME.test(name)) tex += `\\${name}${scripts(last)} `;
    else if (word.length === 1) tex += nodeToTex(last);
    else tex += `\\text{${blank(nodes[from - 1])}${name}${blank(nodes[at + 1])}}${scripts(last)}`;
  }
  // Adjoining words are merged here: "for all" first gives `\text{for } \text{ all}`, then
  // `\text{for all}`. Runs of blanks must be collapsed before that, or the patterns below would
  // miss words and dots that stand further apart.
  return tex
    .replace(/ {2,}/g, ' ')
    .replaceAll(' } \\text{ ', ' ')
    .replaceAll('. . .', '\\ldots')
    .replaceAll('\\cdot \\cdot \\cdot', '\\cdots')
    .trim();
}
