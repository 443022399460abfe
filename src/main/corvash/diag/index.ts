// What helps to find out why a shell misbehaves. It is scrubbed, stays on this computer, and holds no conversation.
import type { ShellInfo } from '@lumivane/core/channels';
import { hubPath } from '../folder/index.ts';
import { diagLogWanted, setDiagSink } from './launches.ts';
import { createDiagConfig, createNdjsonLogger } from './log.ts';

export { lastLaunch, noteLaunch, noteStderr, stderrTail } from './launches.ts';
export { scrub } from './scrub.ts';
export { buildDiagnostics } from './text.ts';

let config: ReturnType<typeof createDiagConfig> | undefined;
let logger: ReturnType<typeof createNdjsonLogger> | undefined;

export function diagConfig() {
  config ??= createDiagConfig(hubPath('diag.json'));
  return config;
}

/** Writes a line of the log while its switch is on. It never throws. */
function recordDiag(kind: string, data?: object): void {
  try {
    logger ??= createNdjsonLogger({ dir: hubPath('diag'), enabled: () => diagConfig().get().enabled });
    logger.write(kind, data);
  } catch {
    // Without a data folder there is no log.
  }
}

setDiagSink(recordDiag);

/** Give it every line of the hub's run log; it takes those that can hold nothing personal. */
export function mirrorLog(sid: string, parts: readonly unknown[]): void {
  if (diagLogWanted(parts)) recordDiag('log', { sid: `${sid.slice(0, 4)}…`, parts: parts.slice(0, 6).map(String) });
}

export const recordDetection = (shells: ShellInfo[]): void =>
  recordDiag('detect', {
    shells: shells.map(({ id, state, version, tested, broken }) => ({ id, state, version, tested, broken })),
  });
