// The application, which on SIGUSR2 prints its longest stall since the last one, and then the memory that it holds.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

const stalls = monitorEventLoopDelay({ resolution: 1 });
stalls.enable();

process.on('SIGUSR2', () => {
  const stall = stalls.max / 1e6;
  setFlagsFromString('--expose-gc');
  runInNewContext('gc(); gc()');
  const { heapUsed, external } = process.memoryUsage();
  setTimeout(() => {
    stalls.reset();
    console.log(`probe ${JSON.stringify({ stall, memory: (heapUsed + external) / 2 ** 20 })}`);
  }, 50);
});

await import('../src/main/index.ts');
