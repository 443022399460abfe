/** Office Math (ECMA-376, 22.1) to TeX. It asks little of the elements, so that those of any XML parser will do. */

const ELEMENT = 1;

/**
 * Each pair is a sign with its command's name right behind it: `αalpha` maps α to `\alpha`, and
 * `{{` maps the brace to `\{`. Only the first UTF-16 unit is taken as the sign, so signs beyond
 * the basic plane do not fit in here.
 */
const table = (pairs: string): Record<string, string> =>
  Object.fromEntries(pairs.split(' ').map((pair) => [pair[0], `\\${pair.slice(1)}`]));

const OPERATORS = table(
  '∑sum ∏prod ∐coprod ∫int ∬iint ∭iiint ∮oint ∯oiint ∰oiiint ⋃bigcup ⋂bigcap ⋁bigvee ⋀bigwedge ⨁bigoplus ⨂bigotimes ⨀bigodot',
);
const ACCENTS = table(
  '\u0300grave \u0301acute \u0302hat ^hat \u0303tilde ~tilde \u0304bar \u0305bar ¯bar \u0306breve ˘breve \u0307dot ˙dot ' +
    '\u0308ddot ¨ddot \u030amathring \u030ccheck ˇcheck \u20d6overleftarrow \u20d7vec →vec \u20dbdddot \u20e1overleftrightarrow',
);
const FENCES: Record<string, string> = {
  ...table('{{ }} ⟨langle ⟩rangle 〈langle 〉rangle \u2329langle \u232arangle ‖| ∥| ⌊lfloor ⌋rfloor ⌈lceil ⌉rceil'),
  ...table('⟦llbracket ⟧rrbracket ∣vert'),
  ...Object.fromEntries([...'()[]|/<>'].map((sign) => [sign, sign])),
};
/**
 * Besides symbols, this covers characters that TeX would read as syntax, such as `_` or `%`, since
 * `run` writes a sign without an entry as it is. The ampersand is missing because its meaning
 * depends on where it stands.
 */
const SIGNS: Record<string, string> = {
  ...OPERATORS,
  ...table(
    'αalpha βbeta γgamma δdelta εvarepsilon ϵepsilon ζzeta ηeta θtheta ιiota κkappa λlambda μmu νnu ξxi πpi ρrho σsigma ' +
      'τtau υupsilon φvarphi ϕphi χchi ψpsi ωomega ΓGamma ΔDelta ∆Delta ΘTheta ΛLambda ΞXi ΠPi ΣSigma ΦPhi ΨPsi ΩOmega ' +
      '±pm ∓mp ×times ÷div ·cdot ⋅cdot ∙cdot ≤le ≥ge ≠ne ≈approx ≡equiv ∼sim ∝propto ∞infty ∂partial ∇nabla ∈in ∉notin ' +
      '⊂subset ⊆subseteq ∪cup ∩cap ∅emptyset ∀forall ∃exists →to ←leftarrow ⇒Rightarrow ⇔Leftrightarrow …ldots ⋯cdots ' +
      '\\backslash {{ }} ## $$ %% __ ~sim',
  ),
  '^': '\\hat{}',
  '−': '-',
  '′': "'",
  '°': '{}^\\circ',
  ⅆ: 'd',
  ⅇ: 'e',
  ⅈ: 'i',
};
const FUNCTIONS = new Set(
  'sin cos tan cot sec csc sinh cosh tanh coth arcsin arccos arctan exp log ln lg lim max min sup inf det dim gcd arg ker deg'.split(
    ' ',
  ),
);
const SCRIPTS: Record<string, string> = {
  'double-struck': 'mathbb',
  script: 'mathcal',
  fraktur: 'mathfrak',
  'sans-serif': 'mathsf',
  monospace: 'mathtt',
};
const STYLES: Record<string, string> = { p: 'mathrm', b: 'mathbf', bi: 'boldsymbol' };
/**
 * The capturing group makes `split` keep the matched stretches, at the odd indexes. `run` relies
 * on that.
 */
const CJK = /([\u3000-\u9fff\uac00-\ud7af\uff00-\uffef]+)/;

/**
 * Compares local names, so the namespace prefix does not matter. A missing element has no
 * children, which is why absent parts end up as empty strings.
 */
const children = (element: Element | undefined, name?: string): Element[] =>
  (Array.from(element?.childNodes ?? []) as Element[]).filter(
    (node) => node.nodeType === ELEMENT && (name === undefined || node.localName === name),
  );

/** A property's value: nothing when it is not set, "on" when it is set without one. */
function property(element: Element, name: string): string | undefined {
  // Properties stand in a child named after the element, such as `fPr` in `f`.
  const [found] = children(element, `${element.localName}Pr`).flatMap((group) => children(group, name));
  return found && (Array.from(found.attributes).find(({ localName }) => localName === 'val')?.value ?? 'on');
}

/**
 * A property that is absent counts as off, one without a value as on.
 */
const isOn = (element: Element, name: string): boolean => /^(?:on|1|true)$/.test(property(element, name) ?? '');

/** A command's name must not run into the letter after it. */
const join = (pieces: string[]): string =>
  pieces.reduce(
    (tex, piece) => tex + (/^[a-z]/i.test(piece) && /\\[a-z]+$/i.test(tex.slice(-24)) ? ' ' : '') + piece,
    '',
  );

/**
 * The recursion runs through here: `convert` picks a function for each child, and that one comes
 * back through `part` for its own pieces.
 */
const content = (element: Element | undefined): string => join(children(element).map(convert));
const part = (element: Element, name: string): string => content(children(element, name)[0]);
/** What scripts are set to: braces, unless it is one sign. */
const atom = (tex: string): string => (/^(?:[\p{L}\d]|\\[a-z]+)$/iu.test(tex) ? tex : `{${tex}}`);
/**
 * An empty script is left out together with its sign.
 */
const scripts = (below: string, above: string): string => (below && `_{${below}}`) + (above && `^{${above}}`);
const environment = (name: string, lines: string[]): string => `\\begin{${name}}${lines.join(' \\\\ ')}\\end{${name}}`;

/**
 * In text mode `\^` and `\~` would be accents and a doubled backslash a line break, so these three
 * need commands by name.
 */
const TEXT_SIGNS: Record<string, string> = {
  '\\': 'textbackslash{}',
  '^': 'textasciicircum{}',
  '~': 'textasciitilde{}',
};
/**
 * One pass over the text, so the braces of an inserted `textbackslash{}` are not escaped in their
 * turn.
 */
const asText = (text: string): string =>
  `\\text{${text.replace(/[\\^~{}#$%&_]/g, (sign) => `\\${TEXT_SIGNS[sign] ?? sign}`)}}`;

/**
 * True for a run directly in a row of an equation array: its parent is the `e`, and the parent of
 * that the `eqArr`. Deeper down, as in a numerator, an ampersand is an ordinary sign.
 */
function isInArray(element: Element): boolean {
  const line = element.parentNode;
  return (line?.parentNode as Element | null | undefined)?.localName === 'eqArr';
}

function run(element: Element): string {
  // Invisible operators and zero-width spaces are removed first, as they would keep a function's
  // name from being recognised.
  const text = children(element, 't')
    .map((piece) => piece.textContent)
    .join('')
    .replace(/[\u2061-\u2064\u200b]/g, '');
  if (!text) return '';
  // Comes before the fonts, so a known function gets its own command whatever its style.
  if (FUNCTIONS.has(text.trim())) return `\\${text.trim()}`;
  if (isOn(element, 'nor')) return asText(text);
  const ampersand = isInArray(element) ? '&' : '\\&';
  const signs = (piece: string) => join([...piece].map((sign) => (sign === '&' ? ampersand : (SIGNS[sign] ?? sign))));
  // Odd pieces are CJK text and go into `\text`: `v速度` splits into `v`, `速度` and an empty piece,
  // and gives `v\text{速度}`.
  const tex = join(text.split(CJK).map((piece, index) => (index % 2 ? asText(piece) : signs(piece))));
  const font = SCRIPTS[property(element, 'scr') ?? ''] ?? STYLES[property(element, 'sty') ?? ''];
  // A font is applied only to text with a Latin letter and without an ampersand, as an alignment
  // mark must not be enclosed in the braces of a command.
  return font && /^[^&]*[a-z][^&]*$/i.test(text) ? `\\${font}{${tex}}` : tex;
}

function fraction(element: Element): string {
  const [above, below] = [part(element, 'num'), part(element, 'den')];
  const type = property(element, 'type');
  if (type === 'lin' || type === 'skw') return `${atom(above)}/${atom(below)}`;
  // `\atop` takes in all of the group around it, so the outer braces keep it from the rest of the
  // formula.
  return type === 'noBar' ? `{{${above}}\\atop{${below}}}` : `\\frac{${above}}{${below}}`;
}

function delimited(element: Element): string {
  // A fence that is set but empty is not replaced by the usual one. It finds no entry and becomes
  // `.`, TeX's invisible fence, which `\left` and `\right` need to stay paired.
  const fence = (name: string, usual: string) => FENCES[property(element, name) ?? usual] ?? '.';
  const between = property(element, 'sepChr') ?? '|';
  const separator = between === '|' ? '\\middle|' : (SIGNS[between] ?? between);
  const inside = children(element, 'e').flatMap((item, index) => [index ? separator : '', content(item)]);
  return join([`\\left${fence('begChr', '(')}`, ...inside, `\\right${fence('endChr', ')')}`]);
}

function largeOperator(element: Element): string {
  // Unlike a fence, an empty sign falls back to the default, the integral.
  const sign = property(element, 'chr') || '∫';
  // A hidden limit is dropped even when the element has content for it.
  const limit = (name: string) => (isOn(element, `${name}Hide`) ? '' : part(element, name));
  return `${OPERATORS[sign] ?? `\\mathop{${sign}}`}${scripts(limit('sub'), limit('sup'))}{${part(element, 'e')}}`;
}

function limit(element: Element, side: '_' | '^'): string {
  const [base, bound] = [part(element, 'e'), part(element, 'lim')];
  if (FUNCTIONS.has(base.slice(1)) || /^\\(?:under|over)brace/.test(base)) return `${base}${side}{${bound}}`;
  return `\\${side === '_' ? 'underset' : 'overset'}{${bound}}{${base}}`;
}

function grouped(element: Element): string {
  const [sign, base] = [property(element, 'chr') ?? '⏟', part(element, 'e')];
  const side = property(element, 'pos') === 'top' ? 'over' : 'under';
  return /[⏞⏟︷︸]/.test(sign) ? `\\${side}brace{${base}}` : `\\${side}set{${SIGNS[sign] ?? sign}}{${base}}`;
}

function application(element: Element): string {
  const name = part(element, 'fName');
  // A name of two or more plain letters, or one set upright, becomes an operator: `sgn` gives
  // `\operatorname{sgn}`. A single letter, or a command such as `\sin`, stays as it is.
  const word = /^(?:\\mathrm\{([a-z]+)\}|([a-z]{2,}))$/i.exec(name);
  return `${word ? `\\operatorname{${word[1] ?? word[2]}}` : name}{${part(element, 'e')}}`;
}

const WIDE_ACCENTS: Record<string, string> = {
  '\\hat': '\\widehat',
  '\\tilde': '\\widetilde',
  '\\bar': '\\overline',
  '\\vec': '\\overrightarrow',
};

function accent(element: Element): string {
  const [command, base] = [ACCENTS[property(element, 'chr') ?? ''] ?? '\\hat', part(element, 'e')];
  // The wide form is used when the base starts with two letters: `AB` gets `\widehat`, `x` keeps
  // `\hat`. Accents without a wide form fall back to the plain command.
  return `${(/^\p{L}{2}/u.test(base) && WIDE_ACCENTS[command]) || command}{${base}}`;
}

function radical(element: Element): string {
  const degree = isOn(element, 'degHide') ? '' : part(element, 'deg');
  return `\\sqrt${degree && `[${atom(degree)}]`}{${part(element, 'e')}}`;
}

function equations(element: Element): string {
  const lines = children(element, 'e').map(content);
  // Only an ampersand without a backslash is an alignment mark; `\&` is a printed sign and does
  // not call for `aligned`.
  return environment(lines.some((line) => /(?<!\\)&/.test(line)) ? 'aligned' : 'gathered', lines);
}

/**
 * `atom` puts braces round a base that has scripts itself. Otherwise a power of a power would be a
 * double superscript, which TeX rejects: the result is `{a^{b}}^{c}`.
 */
const scripted = (element: Element): string =>
  atom(part(element, 'e')) + scripts(part(element, 'sub'), part(element, 'sup'));

const structures: Record<string, (element: Element) => string> = {
  r: run,
  f: fraction,
  d: delimited,
  nary: largeOperator,
  rad: radical,
  func: application,
  groupChr: grouped,
  eqArr: equations,
  sSub: scripted,
  sSup: scripted,
  sSubSup: scripted,
  // The empty group gives the scripts a base of their own, so they do not attach to whatever
  // stands before.
  sPre: (element) => `{}${scripts(part(element, 'sub'), part(element, 'sup'))}${atom(part(element, 'e'))}`,
  limLow: (element) => limit(element, '_'),
  limUpp: (element) => limit(element, '^'),
  acc: accent,
  bar: (element) => `\\${property(element, 'pos') === 'top' ? 'over' : 'under'}line{${part(element, 'e')}}`,
  borderBox: (element) => `\\boxed{${part(element, 'e')}}`,
  // Hidden only when `show` is switched off explicitly; without the property the content is
  // written.
  phant: (element) =>
    /^(?:off|0|false)$/.test(property(element, 'show') ?? '') ? `\\phantom{${part(element, 'e')}}` : part(element, 'e'),
  m: (element) =>
    environment(
      'matrix',
      children(element, 'mr').map((row) => children(row, 'e').map(content).join(' & ')),
    ),
  // Deleted content gives nothing instead of falling through to its children.
  del: () => '',
};

function convert(element: Element): string {
  const name = element.localName;
  // The check for an own key keeps an element named like an inherited member, such as
  // `constructor`, from being taken for a structure.
  if (Object.hasOwn(structures, name)) return structures[name]!(element);
  // Property groups hold settings, not content. Any other unknown element is treated as a mere
  // wrapper, and its children are converted.
  return name.endsWith('Pr') ? '' : content(element);
}

/** The TeX of one `oMath` element; empty when it holds nothing. */
export const ommlToTex = (oMath: Element): string => content(oMath).trim();

/** The TeX of an `oMathPara`: several formulas are gathered, one below the other. */
export function ommlParaToTex(paragraph: Element): string {
  // Empty formulas are filtered out before counting, so a single remaining one is returned without
  // an environment.
  const lines = children(paragraph, 'oMath').map(ommlToTex).filter(Boolean);
  return lines.length > 1 ? environment('gathered', lines) : (lines[0] ?? '');
}
