// The application, which on SIGUSR2 prints its longest stall since the last one, by the clock and in its processor time,
// and then the memory that it holds.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { watchStalls } from './stalls.ts';

const stalls = monitorEventLoopDelay({ resolution: 1 });
stalls.enable();
const longestWork = watchStalls();

process.on('SIGUSR2', () => {
  const [stall, work] = [stalls.max / 1e6, longestWork()];
  setFlagsFromString('--expose-gc');
  runInNewContext('gc(); gc()');
  const { heapUsed, external } = process.memoryUsage();
  setTimeout(() => {
    stalls.reset();
    longestWork();
    console.log(`probe ${JSON.stringify({ stall, work, memory: (heapUsed + external) / 2 ** 20 })}`);
  }, 50);
});

await import('../src/main/index.ts');
