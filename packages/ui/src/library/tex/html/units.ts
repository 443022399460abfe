/*
 * Rewrites commands for quantities, such as `\SI` and `\num`, into plain numbers and `\text{…}`
 * units. `withUnits` sends the text through a list of steps, each working on the result of the one
 * before; `replaceCommand` hands a command's arguments to the step's writer. The writers leave
 * numbers to `numberText` and units to `unitText`, and both take their exponents from `raised`.
 */
import { readArguments, replaceCommand } from './groups.ts';

const table = (words: string): Map<string, string> =>
  new Map(words.split(/\s+/).map((word) => word.split(':') as [string, string]));

const PREFIXES = table(
  'pico:p nano:n micro:µ milli:m centi:c deci:d deca:da hecto:h kilo:k mega:M giga:G tera:T peta:P femto:f',
);
/**
 * Percent keeps its backslash because units end up inside `\text{…}`, where a bare `%` would start
 * a comment. Strings joined with `+` need a space at the seam, or two entries would run together.
 */
const UNITS = table(
  'metre:m meter:m second:s gram:g kilogram:kg ampere:A kelvin:K mole:mol candela:cd hertz:Hz newton:N pascal:Pa joule:J ' +
    'watt:W coulomb:C volt:V farad:F ohm:Ω siemens:S weber:Wb tesla:T henry:H lumen:lm lux:lx becquerel:Bq gray:Gy ' +
    'sievert:Sv radian:rad steradian:sr degree:° arcminute:′ arcsecond:″ celsius:°C degreeCelsius:°C litre:L liter:L ' +
    'minute:min hour:h day:d tonne:t hectare:ha electronvolt:eV dalton:Da bit:bit byte:B decibel:dB percent:\\% angstrom:Å',
);
const POWERS = new Map([
  ['square', 2],
  ['squared', 2],
  ['cubic', 3],
  ['cubed', 3],
]);
/**
 * The plus sign maps to nothing, so `1e+5` gives `1×10⁵`; signs without an entry stay as they are.
 */
const RAISED: Record<string, string> = { '-': '⁻', '+': '', ...Object.fromEntries([...'⁰¹²³⁴⁵⁶⁷⁸⁹'].entries()) };

const raised = (power: string | number): string => [...String(power)].map((sign) => RAISED[sign] ?? sign).join('');

/** A number whose power of ten is written as programs do. */
const numberText = (value = ''): string => value.replace(/[eE]([+-]?\d+)$/, (_, power) => `×10${raised(power)}`);

/** A unit as it is read, from its names or its signs. */
function unitText(written: string): string {
  // Without a backslash the unit is already in signs: `m.s^{-2}` becomes `m s⁻²`.
  if (!written.includes('\\'))
    return written
      .replace(/\^(?:\{([^{}]*)\}|(\d))/g, (_, group, digit) => raised(group ?? digit))
      .replace(/[.~]/g, ' ');
  const units: { sign: string; power: number }[] = [];
  // These wait for the next unit and are reset once it is pushed. `\kilo\metre\per\second\squared`
  // pushes `km` with power 1, then `s` with -1, which `squared` turns into -2: `km s⁻²`.
  let [prefix, per, power] = ['', 1, 1];
  for (const { 0: token, 1: name = '', index } of written.matchAll(/\\?([a-zA-Z]+)|\//g)) {
    const last = units.at(-1);
    if (name === 'per' || token === '/') per = -1;
    else if (name === 'tothe' && last) last.power *= Number(readArguments(written, index + 6, 'm').args[0]) || 1;
    else if (name.endsWith('ed') && POWERS.has(name) && last) last.power *= POWERS.get(name)!;
    else if (POWERS.has(name)) power = POWERS.get(name)!;
    else if (PREFIXES.has(name)) prefix += PREFIXES.get(name);
    else {
      units.push({ sign: prefix + (UNITS.get(name) ?? name), power: per * power });
      [prefix, per, power] = ['', 1, 1];
    }
  }
  return units.map(({ sign, power }) => sign + (power === 1 ? '' : raised(power))).join(' ');
}

const COMMAND = /\\(?:SI|qty|si|unit|ang|num)/;
/** Another package has a `\qty` with one argument. */
const TWO_GROUPS = String.raw`(?=\s*(?:\[[^\]]{0,300}\]\s*)?\{[^{}]{0,300}\}\s*(?:\[[^\]]{0,300}\]\s*)?\{)`;

/** Writes out numbers with units, in text as in formulas: the typesetter does not know their commands. */
export function withUnits(text: string): string {
  if (!COMMAND.test(text)) return text;
  const unit = (written = '') => `\\text{${unitText(written)}}`;
  // In a signature `o` is an optional argument and `m` a required one, in the order in which
  // `write` gets them; the options are ignored. In an angle the place of a part picks its sign, so
  // `;30` gives `30′`.
  const steps: [command: string, signature: string, write: (...args: (string | undefined)[]) => string][] = [
    [`(?:SIrange|qtyrange)${TWO_GROUPS}`, 'ommm', (_, from, to, of) => `${from}\\text{–}${to}\\,${unit(of)}`],
    [`numrange${TWO_GROUPS}`, 'omm', (_, from, to) => `${from}\\text{–}${to}`],
    [`(?:SI|qty)${TWO_GROUPS}`, 'omom', (_, value, __, of) => `${numberText(value)}\\,${unit(of)}`],
    [String.raw`(?:si|unit)(?=\s*[[{])`, 'om', (_, of) => unit(of)],
    [
      String.raw`ang(?=\s*[[{])`,
      'om',
      (_, angle = '') =>
        angle
          .split(';')
          .map((part, at) => part && part + '°′″'[at])
          .join(''),
    ],
    [String.raw`num(?=\s*[[{])`, 'om', (_, value) => numberText(value)],
  ];
  return steps.reduce(
    (now, [command, signature, write]) => replaceCommand(now, new RegExp(command), signature, write),
    text,
  );
}
