import { expect, test } from 'vitest';
import { cpuTimeOf } from '../../../../../../tests/harness/cpu-time.ts';
import { texToHtml } from './document.ts';

const r = String.raw;
const convert = (source: string) => texToHtml(source, (tex, display) => (display ? `⟦${tex}⟧` : `⟨${tex}⟩`));
const htmlOf = (source: string) => [...convert(source).blocks].join('\n');
const textOf = (source: string) =>
  htmlOf(source)
    .replace(/<\/?(?:p|div|li|td|h\d)\b[^>]*>/g, ' ')
    .replace(/<[^>]*>/g, '')
    .replace(/\s+/g, ' ')
    .trim();

test.each([
  [r`$a$ costs \$5, $b$$c$ 50\% % gone`, '⟨a⟩ costs $5, ⟨b⟩⟨c⟩ 50%'],
  [r`G\"odel's na\"{\i}ve ---\ \verb|%$x$| \textbf{b}`, 'Gödel&#39;s naïve — %$x$ b'],
  [
    r`\newcommand{\n}[2][2]{\|#2\|_#1} \DeclareMathOperator*{\am}{argmax} $\n{\n[1]x}\am$`,
    r`⟨\|\|x\|_1\|_2\operatorname*{argmax}⟩`,
  ],
  [r`\let\old\phi \def\phi{\old'} \def\be{\begin{equation}}\def\ee{\end{equation}} \be \phi x\ee`, r`⟦\phi' x⟧(1)`],
  [
    r`\ref{none} \eqref{b} \begin{equation}a\end{equation}\begin{equation*}s\end{equation*}\begin{align}b\label{b}\end{align}`,
    r`?? (2) ⟦a⟧(1)⟦s⟧⟦\begin{aligned}b\end{aligned}⟧(2)`,
  ],
  [
    r`\newtheorem{thm}{Theorem}\newtheorem{lem}[thm]{Lemma}\begin{thm}A\end{thm}\begin{lem}[N]\label{l}B\end{lem}\ref{l}`,
    'Theorem 1. A Lemma 2 (N). B 2',
  ],
  [r`\begin{tabular}{ll}\hline a<b & \& \\ \multicolumn{2}{c}{$x&y$}\end{tabular}`, 'a&lt;b &amp; ⟨x&y⟩'],
  [r`A\footnote{F \cite{k}}\begin{thebibliography}{9}\bibitem{k} K\end{thebibliography}`, 'A1 References [1] K F [1]'],
  [r`a \iffalse b \ifx c\fi d \fi e \iffalse f \else g \fi`, 'a e g'],
  [
    r`\SI{3}{\kilo\metre\per\second\squared} $\qty[x]{1e3}{kg/m^2}$ \SIrange{1}{2}{\percent} \ang{30;5} \qty(x)`,
    r`3 km s⁻² ⟨1×10³\,\text{kg/m²}⟩ 1–2 % 30°5′ (x)`,
  ],
  [
    r`\begin{eqnarray}a&=&b\\&=&c\end{eqnarray}\begin{align}a\\b\notag\end{align}`,
    r`⟦\begin{align*}a&= b \tag{1}\\&= c \tag{2}\end{align*}⟧⟦\begin{aligned}a\\b \end{aligned}⟧(3)`,
  ],
  [
    r`\begin{subequations}\label{s}\begin{gather}a\label{a}\\{}[b]\tag{X}\label{x}\\c\label{c}\end{gather}\end{subequations}\eqref{s}\eqref{a}\eqref{x}\eqref{c}`,
    r`⟦\begin{gather*}a \tag{1a}\\{}[b] \tag{X}\\c \tag{1b}\end{gather*}⟧(1)(1a)(X)(1b)`,
  ],
  [
    r`\newtheorem{t}{T}[section]\begin{document}\chapter{A}\begin{equation}a\end{equation}\section{B}\begin{t}b\end{t}\begin{figure}\caption{c}\end{figure}\chapter*{S}\appendix\chapter{D}\begin{equation}e\end{equation}\end{document}`,
    '1 A ⟦a⟧(1.1) 1.1 B T 1.1.1. b Figure 1.1 c S A D ⟦e⟧(A.1)',
  ],
  [r`\begin{frame}<1->[t]{T}\only<2>{a} \begin{block}{B}b\end{block}\end{frame}`, 'T a B b'],
  [
    r`\begin{longtable}{l}\caption{A}\label{a}\\b\end{longtable}\ref{a} \section{S}\begin{appendices}\section{X}\end{appendices}`,
    'Table 1 A b 1 1 S A X',
  ],
  [
    r`\begin{algorithm}\caption{A}\label{a}\begin{algorithmic}\State b\end{algorithmic}\end{algorithm} \ref{a} 2\^{}3 \~{}`,
    'Algorithm 1 A b 1 2^3 ~',
  ],
  [r`open {brace \begin{itemize} $never`, r`open {brace \begin{itemize} $never`],
])('%s', (source, text) => expect(textOf(source)).toBe(text));

test('lists nest, also inside a group and with labels', () => {
  const source = r`{\small\begin{itemize}\item[a)] one\begin{enumerate}\item in\end{enumerate}\item two\end{itemize}}`;
  expect(htmlOf(source)).toBe(
    '<ul><li class="tex-labeled"><span class="tex-itemlabel">a)</span> <div><p>one</p><ol><li><p>in</p></li></ol></div></li><li><p>two</p></li></ul>',
  );
});

test('pseudocode keeps its words, lines and nesting', () => {
  const source = r`\begin{algorithmic}[1]\State $x$ \If{$a$} \State \Return $b$ \Else \WHILE{$c$} \STATE d \ENDWHILE \EndIf\end{algorithmic}`;
  expect(
    htmlOf(source)
      .replace(/<\/?(?:strong|p)>/g, '')
      .split('<br>'),
  ).toEqual([
    '⟨x⟩',
    'if ⟨a⟩ then',
    '\u2003return  ⟨b⟩',
    'else',
    '\u2003while ⟨c⟩ do',
    '\u2003\u2003d',
    '\u2003end while',
    'end if',
  ]);
});

test('pseudocode in braces is read as well', () => {
  const source = r`\begin{algorithm}[H]\SetKwInOut{Input}{in}\KwIn{$n$}\caption{How}$x$\;\uIf{$a$}{b\; \While{$c$}{d\;}}\Else{\Return e\;}\eIf{f}{g}{h}\end{algorithm}`;
  expect(
    htmlOf(source)
      .replace(/<\/?(?:strong|p|div|figcaption)>/g, '')
      .split('<br>'),
  ).toEqual([
    'Algorithm 1 HowIn: ⟨n⟩',
    '⟨x⟩',
    'if ⟨a⟩ then',
    '\u2003b',
    '\u2003while ⟨c⟩ do',
    '\u2003\u2003d',
    'else',
    '\u2003return  e',
    'if f then',
    '\u2003g',
    'else',
    '\u2003h',
  ]);
  expect(textOf(r`\subfloat[left $a$]{\includegraphics{a}}`)).toBe('a left ⟨a⟩');
});

test('an article has its title, and numbers its sections but the starred ones', () => {
  const source = r`\title{A <img src=x> $x$}\author{B \and C} % \begin{document}
\begin{document}\section*{Intro}\label{i}\section{On $x$}\subsection{Deep} \label{d}
\begin{verbatim}\end{document}\end{verbatim} \ref{i} \ref{d}\end{document} after`;
  expect(textOf(source)).toBe(r`A &lt;img src=x&gt; ⟨x⟩ B · C Intro 1 On ⟨x⟩ 1.1 Deep \end{document} ?? 1.1`);
  expect(convert(source).headings.map(({ level, title }) => [level, title])).toEqual([
    [1, 'Intro'],
    [1, '1 On …'],
    [2, '1.1 Deep'],
  ]);
});

const doubling = [...'abcdefghijklmnopqrstuvwxy'].map(
  (name, at) => r`\def${`\\m${name}`}{${`\\m${String.fromCharCode(98 + at)} `.repeat(9)}}`,
);

test.each(
  Object.entries({
    'a macro that calls itself': r`\def\a{x\a\a}\def\b#1{\b{#1#1}} \a $\a \b{x}$`,
    'macros that multiply': `${doubling.join('')}${r`\ma `.repeat(5000)}`,
    'open groups': r`\emph{`.repeat(50_000),
    'deep groups': `${'{'.repeat(20_000)}${'}'.repeat(20_000)}`,
    'open steps': r`\begin{algorithmic}${r`\If{`.repeat(30_000)}\end{algorithmic}`,
    'open blocks': r`\begin{algorithm}\;${r`\If{a}{`.repeat(30_000)}\end{algorithm}`,
    'open units': r`\SI[`.repeat(50_000),
    'open environments': r`\begin{a}\begin{verbatim}\begin{align}\[`.repeat(20_000),
  }),
)('comes to an end with %s', (_, source) => {
  expect(cpuTimeOf(() => expect(textOf(`${source} end`)).toMatch(/end$/))).toBeLessThan(5000);
});
