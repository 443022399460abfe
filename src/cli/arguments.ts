/*
 * Reads command lines by two grammars: parseArgs separates the words after a subcommand into
 * positionals and long options, and agentOptions reads a line made of options alone. Both throw on
 * an option that they do not know. parseArgs leaves values as text, so a caller that needs a
 * number passes them through parsePosInt.
 */
import { CliError, t, usageError } from './texts.ts';

const VALUE_OPTIONS = [
  ...['set', 'map', 'parent', 'title', 'excerpt', 'note', 'tags'],
  ...['color', 'limit', 'mode', 'tag', 'source', 'folder', 'out'],
];
const FLAGS = ['open', 'help'];

export type Options = Record<string, string | true | undefined>;

/** Reads the words after a subcommand. */
export function parseArgs(words: string[]): { positionals: string[]; options: Options } {
  const positionals: string[] = [];
  const options: Options = {};
  // The loop, the `--` case and the option values draw from this one iterator, so a word taken as
  // a value is not visited again.
  const rest = words.values();
  for (const word of rest) {
    // `--limit=3` gives the name `limit` and the attached `3`; `-x` does not match and is a
    // positional.
    const [, name, attached] = /^--([^=]*)(?:=(.*))?$/s.exec(word) ?? [];
    if (word === '--') positionals.push(...rest);
    else if (name === undefined) positionals.push(word);
    else if (VALUE_OPTIONS.includes(name)) {
      options[name] = attached ?? rest.next().value;
      if (options[name] === undefined) throw new CliError(t(`--${name} 需要一个值`, `--${name} needs a value`));
    } else if (FLAGS.includes(name)) {
      if (attached !== undefined) throw new CliError(t(`--${name} 不带值`, `--${name} takes no value`));
      options[name] = true;
    } else throw usageError(t(`不认识的选项：--${name}`, `Unknown option: --${name}`));
  }
  return { positionals, options };
}

export function parsePosInt(value: Options[string], name: string): number | undefined {
  if (value === undefined) return undefined;
  // The test for digits refuses `1e3` and `1.0`, which Number alone would accept.
  if (value !== true && /^\d+$/.test(value) && Number(value) >= 1) return Number(value);
  throw new CliError(t(`--${name} 要是正整数，收到：${value}`, `--${name} must be a positive integer, got: ${value}`));
}

export interface AgentOptions {
  prompt?: string;
  engine?: string;
  shell?: string;
  /** A session id; the empty text lets the user choose one. */
  resume?: string;
  format?: string;
  /** Asks for the project's sessions instead of a turn. */
  list?: boolean;
}

const AGENT_OPTIONS = new Map<string, Exclude<keyof AgentOptions, 'list'>>([
  ['-p', 'prompt'],
  ['--engine', 'engine'],
  ['--shell', 'shell'],
  ['--resume', 'resume'],
  ['--format', 'format'],
]);

/** Reads a command line that names no subcommand. */
export function agentOptions(words: string[]): AgentOptions {
  const options: AgentOptions = {};
  for (let at = 0; at < words.length; ) {
    const word = words[at++]!;
    const name = AGENT_OPTIONS.get(word);
    // `at` already points past the option. Only `--resume` may lack a value: at the end of the
    // line, or before a word with a dash.
    const bare = name === 'resume' && (words[at]?.startsWith('-') ?? true);
    const value = bare ? '' : words[at++];
    // Refuses an unknown option, a repeated one and a blank value alike.
    if (!name || name in options || !(bare || value?.trim())) throw new CliError(`Invalid argument: ${word}`);
    options[name] = value;
  }
  const { prompt, format, shell, engine } = options;
  if (format && !(prompt && ['text', 'json'].includes(format))) throw new CliError('--format text|json requires -p');
  if (shell && engine?.toLowerCase() !== 'corvash') throw new CliError('--shell requires --engine corvash');
  return options;
}
