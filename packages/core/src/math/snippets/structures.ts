// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
import { tx } from '../../i18n/index.ts';
import { identityMatrix, inlineEnvironment } from './builtin.ts';
import { rule } from './rule.ts';

/** Derivatives, integrals and functions, what wraps a selection, brackets and environments. */
export const structureSnippets = [
  rule('m', 'par', '\\frac{ \\partial ${0:y} }{ \\partial ${1:x} } $2'),
  rule('mA', /par([0-9])/, '\\frac{ \\partial^{[[0]]} ${0:y} }{ \\partial ${1:x}^{[[0]]} } $2'),
  rule('mA', 'parn', '\\frac{ \\partial^{${0:n}} ${1:y} }{ \\partial ${2:x}^{${0:n}} } $3'),
  rule('mr', 'pa([A-Za-z])([A-Za-z])', '\\frac{ \\partial [[0]] }{ \\partial [[1]] } $0'),
  rule('mA', 'ddt', '\\frac{d}{dt} '),
  rule('mA', /([^\\])int/, '[[0]]\\int', { priority: -1 }),
  rule('m', '\\int', '\\int $0 \\, d${1:x} $2'),
  rule('mA', 'dint', '\\int_{${0:0}}^{${1:1}} $2 \\, d${3:x} $4', { description: () => tx('定积分') }),
  rule('mA', 'oint', '\\oint'),
  rule('mA', 'iint', '\\iint'),
  rule('mA', 'iiint', '\\iiint'),
  rule('mA', 'oinf', '\\int_{0}^{\\infty} $0 \\, d${1:x} $2'),
  rule('mA', 'infi', '\\int_{-\\infty}^{\\infty} $0 \\, d${1:x} $2'),
  rule('mAr', '([^\\\\])(arcsin|sin|arccos|cos|arctan|tan|csc|sec|cot)', '[[0]]\\[[1]]'),
  rule('mA', /(arccsc|arcsec|arccot)/, '\\operatorname{[[0]]}$0', { priority: 1 }),

  rule('mv', 'U', '\\underbrace{ ${VISUAL} }_{ $0 }'),
  rule('mv', 'O', '\\overbrace{ ${VISUAL} }^{ $0 }'),
  rule('mv', 'B', '\\underset{ $0 }{ ${VISUAL} }'),
  rule('mv', 'C', '\\cancel{ ${VISUAL} }'),
  rule('mv', 'K', '\\overset{ $0 }{ \\cancel{ ${VISUAL} } }'),
  rule('mv', 'S', '\\sqrt{ ${VISUAL} }'),
  rule('mv', '(', '(${VISUAL})'),
  rule('mv', '[', '[${VISUAL}]'),
  rule('mv', '{', '{${VISUAL}}'),

  rule('mA', 'kbt', 'k_{B}T'),
  rule('mA', 'dag', '^{\\dagger}'),
  rule('mA', 'o+', '\\oplus'),
  rule('mA', 'ox', '\\otimes'),
  rule('mA', 'bra', '\\bra{$0}$1'),
  rule('mA', 'ket', '\\ket{$0}$1'),
  rule('mA', 'brk', '\\braket{ $0 | $1 }$2'),

  rule('MAr', '([pbBvV]mat)', '\\begin{[[0]]rix}\n$0\n\\end{[[0]]rix}'),
  rule('MAr', '(matrix|cases|array)', '\\begin{[[0]]}\n$0\n\\end{[[0]]}'),
  rule('nAr', '([pbBvV]mat)', '\\begin{[[0]]rix}$0\\end{[[0]]rix}'),
  rule('nAr', '(matrix|cases|align|array)', inlineEnvironment, { builtin: 'inlineEnvironment' }),
  rule('MAr', 'align', '\\begin{align}\n$0\n\\end{align}'),
  rule('nA', 'align', '\\begin{aligned}$0\\end{aligned}'),

  rule('mA', 'avg', '\\langle $0 \\rangle $1'),
  rule('mA', 'norm', '\\lvert $0 \\rvert $1', { priority: 1 }),
  rule('mA', 'Norm', '\\lVert $0 \\rVert $1', { priority: 1 }),
  rule('mA', 'ceil', '\\lceil $0 \\rceil $1'),
  rule('mA', 'floor', '\\lfloor $0 \\rfloor $1'),
  rule('mA', 'mod', '|$0|$1'),
  rule('mA', '(', '($0)$1'),
  rule('mA', '{', '{$0}$1'),
  rule('mA', '[', '[$0]$1'),
  rule('mA', 'lr(', '\\left( $0 \\right) $1'),
  rule('mA', 'lr{', '\\left\\{ $0 \\right\\} $1'),
  rule('mA', 'lr[', '\\left[ $0 \\right] $1'),
  rule('mA', 'lr|', '\\left| $0 \\right| $1'),
  rule('mA', 'lra', '\\left< $0 \\right> $1'),

  rule(
    'mA',
    'tayl',
    "${0:f}(${1:x} + ${2:h}) = ${0:f}(${1:x}) + ${0:f}'(${1:x})${2:h} + " +
      "${0:f}''(${1:x}) \\frac{${2:h}^{2}}{2!} + \\dots$3",
    { description: () => tx('泰勒展开') },
  ),
  rule('mA', /iden(\d)/, identityMatrix, { builtin: 'identity', description: () => tx('n 阶单位矩阵') }),
];
