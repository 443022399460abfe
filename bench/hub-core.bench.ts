import { execFileSync } from 'node:child_process';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { listProjectFiles } from '../src/main/corvash/files/index.ts';
import { createLineSplitter, parseLine } from '../src/main/corvash/streams/index.ts';
import { createCoalescer } from '../src/main/corvash/turns/coalescer.ts';
import { createSandbox } from '../tests/harness/index.ts';
import { median, timed } from './measuring.ts';

const PIPE_CHUNK = 65_536;

async function timeOf(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 7; round++) times.push(await timed(work));
  return median(times);
}

export default async function* hubCoreBench() {
  const lines = Array.from({ length: 100_000 }, (_, n) => JSON.stringify({ text: `line ${n} ${'x'.repeat(40)}\n` }));
  const output = `${lines.join('\n')}\n`;
  const value = await timeOf(() => {
    const { push, flush } = createCoalescer(() => {});
    const splitter = createLineSplitter((line) =>
      push({ type: 'tool_out', id: 'x', text: `${parseLine(line)!.text}` }),
    );
    for (let at = 0; at < output.length; at += PIPE_CHUNK) splitter.push(output.slice(at, at + PIPE_CHUNK));
    flush();
  });
  const parsing = await timeOf(() => {
    for (const line of lines) JSON.parse(line);
  });
  yield { name: '100,000 lines of live output, against parsing them', value, baseline: parsing, unit: 'ms' };

  const box = createSandbox();
  const root = box.path('project');
  const names = Array.from({ length: 20_000 }, (_, n) => `project/folder-${n % 200}/file-${n}.txt`);
  box.write({ ...Object.fromEntries(names.map((name) => [name, ''])), 'project/.gitignore': '*.log\ndist/\n' });
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root });

  const pauses = monitorEventLoopDelay({ resolution: 1 });
  pauses.enable();
  const walking = await timeOf(() => listProjectFiles(root));
  pauses.disable();
  git('init', '-q');
  git('add', '-A');
  const listing = await timeOf(() => listProjectFiles(root));
  const baseline = await timeOf(() => git('ls-files', '-z', '-c', '-o', '--exclude-standard'));
  yield { name: 'the list of 20,000 files, against git ls-files', value: listing, baseline, unit: 'ms' };
  yield { name: 'the same without a repository', value: walking, baseline, unit: 'ms' };
  yield {
    name: "the event loop's longest pause meanwhile, starting git included",
    value: pauses.max / 1e6,
    unit: 'ms',
  };
  await box.remove();
}
