/*
 * Carries out one subcommand: its words become a tool call, the call goes over a link to the
 * application, and the blocks of the answer are printed as text or saved as images. `tools` leaves
 * this path and lists what the application offers, or what the cache on disk holds if no link
 * opens.
 */
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { CLI_CLIENT } from '../agent-socket/index.ts';
import { type Options, parseArgs } from './arguments.ts';
import { absolutize, toCall } from './calls.ts';
import { readToolsCache } from './files.ts';
import { Link } from './link.ts';
import { messageOf, notify, print } from './output.ts';
import { CliError, HELP, t } from './texts.ts';

async function listTools(): Promise<void> {
  // Only a failure to open leads to the cache; one while listing is thrown.
  const link = await Link.open(false).catch(() => null);
  const tools = link ? await link.tools().finally(() => link.close()) : readToolsCache().tools;
  // Cuts the description after its first full stop, Chinese or Latin.
  for (const { name, confirm, description } of tools)
    print(`${name}${confirm ? ' *' : ''}\n  ${description.replace(/(?<=[。.]).*/s, '')}`);
  notify(t('* 每次都要在 Lumivane 里确认', '* is confirmed in Lumivane each time'));
}

/** Gives the line that stands for the image. */
function saveImage(base64: string, out: Options[string]): string {
  if (!out || out === true) return t('[图片：加 --out 文件名 保存]', '[image: add --out <file> to save it]');
  const path = resolve(out);
  try {
    writeFileSync(path, Buffer.from(base64, 'base64'));
  } catch (error) {
    throw new CliError(messageOf(error));
  }
  return t(`图片已存到 ${path}`, `Image saved to ${path}`);
}

/** Runs one subcommand and prints its result. */
export async function runCommand(name: string, words: string[], signal?: AbortSignal): Promise<void> {
  const { positionals, options } = parseArgs(words);
  // Help comes before the name is looked up, so it is printed even for an unknown subcommand.
  if (options.help) return print(HELP);
  if (name === 'tools') return listTools();
  const [tool, args] = await toCall(name, positionals, options);
  const {
    ok,
    content = [],
    error,
  } = await Link.use(CLI_CLIENT, signal, (link) => {
    link.onProgress = notify;
    return link.call(tool, absolutize(tool, args));
  });
  if (!ok) throw new CliError(error || 'error');
  for (const block of content) print(block.type === 'text' ? block.text : saveImage(block.data, options.out));
}
