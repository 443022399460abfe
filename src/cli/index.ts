// The `lumivane` command. What only some forms need is loaded by them, since every call pays for the start.
import { agentOptions } from './arguments.ts';
import { runCommand } from './commands.ts';
import { print, printError } from './output.ts';
import { CliError, HELP, t, VERSION } from './texts.ts';

async function runAgent(words: string[]): Promise<void> {
  const options = agentOptions(words);
  if (options.prompt === undefined && !process.stdin.isTTY)
    throw new CliError(t('没有终端：用 -p "任务" 运行一个任务', 'No terminal: run one task with -p "task"'));
  const { chooseSession, runTask } = await import('./task.ts');
  if (options.resume === '') options.resume = await chooseSession();
  if (options.prompt !== undefined) return runTask(options.prompt, options);
  return (await import('./interactive.ts')).interactive(options);
}

async function main(words: string[]): Promise<void> {
  const [first = '-', ...rest] = words;
  if (['--help', '-h', 'help'].includes(first)) return print(HELP);
  if (first === '--version') return print(VERSION);
  if (first === 'mcp') return rest.includes('--help') ? print(HELP) : (await import('./mcp.ts')).runMcp();
  return first.startsWith('-') ? runAgent(words) : runCommand(first, rest);
}

process.stdout.on('error', (error: NodeJS.ErrnoException) => {
  // A reader such as `head` has seen enough.
  if (error.code === 'EPIPE') process.exit();
  printError(new CliError(error.message));
  process.exit(1);
});

// The process ends by itself, when its output has drained.
main(process.argv.slice(2)).catch((error) => {
  printError(error);
  process.exitCode ||= 1;
});
