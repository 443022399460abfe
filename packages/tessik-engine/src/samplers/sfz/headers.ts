export type Opcodes = Record<string, string>;

const HEADERS = ['control', 'global', 'master', 'group', 'region'] as const;
type Header = (typeof HEADERS)[number];

/** Large instruments have many turns and layers for each key. */
const MOST_REGIONS = 2 ** 16;
/** Under one header. */
const MOST_OWN_OPCODES = 1000;
/** Of all regions together, with what they inherit. */
const MOST_OPCODES = 2 ** 21;
const MOST_CURVES = 256;

export interface Sections {
  /** With all that they inherit, and what was said of files at their place. */
  regions: { region: Opcodes; control: Opcodes }[];
  curves: Opcodes[];
  /** What was said last. */
  control: Opcodes;
}

/** A value reaches to the next opcode or the line's end, since file names may have spaces. */
function opcodesIn(text: string): Opcodes {
  const found = [...text.matchAll(/(?<!\S)(\w+)=/g)].slice(0, MOST_OWN_OPCODES);
  return Object.fromEntries(
    found.map(({ 0: { length }, 1: name, index }, at) => {
      const [value] = text.slice(index + length, found[at + 1]?.index).split(/[\r\n]/, 1);
      return [name, value.trim()];
    }),
  );
}

export function sectionsOf(text: string): Sections {
  const scopes: Record<Header, Opcodes> = { control: {}, global: {}, master: {}, group: {}, region: {} };
  const regions: Sections['regions'] = [];
  const curves: Opcodes[] = [];
  let room = MOST_OPCODES;
  for (const [, name, body] of text.matchAll(/<(\w+)>([^<]*)/g)) {
    if (name === 'curve' && curves.length < MOST_CURVES) curves.push(opcodesIn(body));
    const header = HEADERS.find((one) => one === name);
    if (!header || regions.length >= MOST_REGIONS || room <= 0) continue;
    const opcodes = opcodesIn(body);
    if (header === 'control') {
      scopes.control = { ...scopes.control, ...opcodes };
      continue;
    }
    scopes[header] = opcodes;
    for (const inner of HEADERS.slice(HEADERS.indexOf(header) + 1)) scopes[inner] = {};
    if (header !== 'region') continue;
    const { control, global, master, group } = scopes;
    const region = { ...global, ...master, ...group, ...opcodes };
    room -= Object.keys(region).length;
    regions.push({ region, control });
  }
  return { regions, curves, control: scopes.control };
}
