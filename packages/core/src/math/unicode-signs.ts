/**
 * Holds the tables that relate Unicode characters and function names to TeX, and derives from them
 * the pattern that tells mathematics from prose. Scripts are written as two parallel strings, the
 * other signs as words made of the sign and its command name. Signs common in ordinary sentences
 * are kept in a list of their own: they are converted like the others but left out of the pattern,
 * so an arrow alone does not turn a sentence into a formula. Operator commands end in a blank,
 * which keeps a following letter from running into the name.
 */
const pairs = (from: string, to: string): [string, string][] => {
  const plain = [...to];
  // Pairs go by index, so both strings need the same length and order. One character missing in
  // the second shifts all later pairs and leaves the last one undefined, which the `!` hides from
  // the type checker.
  return [...from].map((char, index) => [char, plain[index]!]);
};

/** Superscript characters and what they stand for. */
export const superscripts = new Map(
  pairs(
    '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖʳˢᵗᵘᵛʷˣʸᶻᴬᴮᴰᴱᴳᴴᴵᴶᴷᴸᴹᴺᴼᴾᴿᵀᵁⱽᵂᵝᵞᵟᶿᵠᵡ',
    '0123456789+-=()abcdefghijklmnoprstuvwxyzABDEGHIJKLMNOPRTUVWβγδθφχ',
  ),
);

export const subscripts = new Map(
  pairs('₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₐₑₕᵢⱼₖₗₘₙₒₚᵣₛₜᵤᵥₓᵦᵧᵨᵩᵪ', '0123456789+-=()aehijklmnoprstuvxβγρφχ'),
);

/**
 * The first code point is the sign and the rest its name, so `αalpha` becomes `α` and `alpha`.
 * There must be no blank between the two, as blanks separate the entries.
 */
const named = (text: string): [string, string][] =>
  text
    .trim()
    .split(/\s+/)
    .map((entry) => [[...entry][0]!, entry.slice([...entry][0]!.length)]);

/** Greek letters and their command names; capitals that look Latin are written as Latin letters. */
export const greek = new Map(
  named(`
    αalpha βbeta γgamma δdelta εvarepsilon ϵepsilon ζzeta ηeta θtheta ϑvartheta ιiota κkappa ϰvarkappa λlambda μmu
    νnu ξxi οomicron πpi ϖvarpi ρrho ϱvarrho σsigma ςvarsigma τtau υupsilon φvarphi ϕphi χchi ψpsi ωomega
    ΓGamma ΔDelta ΘTheta ΛLambda ΞXi ΠPi ΣSigma ΥUpsilon ΦPhi ΨPsi ΩOmega
  `),
);

/** Signs that stand in ordinary sentences too, and so make no formula by themselves. */
const alsoInProse = named(`
  ·cdot →to ←leftarrow ↑uparrow ↓downarrow ↔leftrightarrow ⇒Rightarrow …dots †dagger ‡ddagger △triangle ★bigstar
  ○bigcirc □square ×times
`);

/**
 * One sign from here is enough to make a run of text count as mathematics. The doubled backslash
 * in `not\\equiv` is a single one in the string, which gives `\not\equiv` once the operator table
 * has put its own in front.
 */
const onlyInMath = named(`
  ÷div ±pm ∓mp ∗ast ∘circ ∙cdot ⋅cdot ∖setminus ⊕oplus ⊖ominus ⊗otimes ⊘oslash ⊙odot
  ≤leq ≥geq ⩽leqslant ⩾geqslant ≠neq ≈approx ≡equiv ≢not\\equiv ∼sim ≃simeq ≅cong ∝propto ≪ll ≫gg ≺prec ≻succ ≜triangleq
  ≦leqq ≧geqq ≲lesssim ≳gtrsim ≐doteq ≍asymp
  ∞infty ∂partial ∇nabla ∑sum ∏prod ∐coprod ∫int ∬iint ∭iiint ∮oint ℏhbar ℓell ℵaleph ℜRe ℑIm ∆Delta
  ∈in ∉notin ∋ni ⊂subset ⊃supset ⊄not\\subset ⊆subseteq ⊇supseteq ⊊subsetneq ⊋supsetneq ∪cup ∩cap ⋃bigcup ⋂bigcap
  ∅emptyset ∀forall ∃exists ∄nexists ¬neg ∧wedge ∨vee ⋀bigwedge ⋁bigvee ⊢vdash ⊨models ⊤top ∴therefore ∵because
  ⊥perp ∥parallel ∦nparallel ∠angle ∡measuredangle ∣mid ∤nmid ⌊lfloor ⌋rfloor ⌈lceil ⌉rceil ⟨langle ⟩rangle ‖Vert
  ⇐Leftarrow ⇔Leftrightarrow ↦mapsto ⟶longrightarrow ⟵longleftarrow ⟹Longrightarrow ⟺Longleftrightarrow ↪hookrightarrow
  ⇌rightleftharpoons ⋯cdots ⋮vdots ⋱ddots
`);

/** Operator characters and their TeX text. */
export const operators = new Map([
  ...[...alsoInProse, ...onlyInMath].map(([sign, name]): [string, string] => [sign, `\\${name} `]),
  ...Object.entries({
    '−': '-',
    '′': "'",
    '″': "''",
    '°': '^{\\circ}',
    ℝ: '\\mathbb{R}',
    ℕ: '\\mathbb{N}',
    ℤ: '\\mathbb{Z}',
    ℚ: '\\mathbb{Q}',
    ℂ: '\\mathbb{C}',
    ℙ: '\\mathbb{P}',
    '½': '\\frac{1}{2}',
    '⅓': '\\frac{1}{3}',
    '¼': '\\frac{1}{4}',
    '¾': '\\frac{3}{4}',
  }),
]);

/**
 * These characters go into a character class unescaped, so a sign with a meaning there, such as
 * `]`, `\` or `-`, cannot simply be added.
 */
const joined = [
  ...superscripts.keys(),
  ...subscripts.keys(),
  ...greek.keys(),
  ...onlyInMath.map(([sign]) => sign),
  ...'ℝℕℤℚℂℙ√∛∜',
].join('');

/** A character that only mathematics uses. */
export const mathSign = new RegExp(`[${joined}]`, 'u');

/** Function names and how TeX writes them. */
export const functionNames = new Map([
  ...'sin cos tan cot sec csc sinh cosh tanh coth arcsin arccos arctan log ln lg exp lim max min sup inf det dim ker deg gcd arg hom Pr'
    .split(' ')
    .map((name): [string, string] => [name, `\\${name}`]),
  ...'sgn sign tr rank diag span div curl grad erf lcm mod cov var arccot arcsec arccsc'
    .split(' ')
    .map((name): [string, string] => [name, `\\operatorname{${name}}`]),
]);
