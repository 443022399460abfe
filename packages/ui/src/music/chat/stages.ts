import { translated } from '@lumivane/core/i18n';
import { STAGE_NAMES, type StageName, type StageStatus } from '@lumivane/core/music';
import { createQueue } from '@lumivane/core/queue';
import { currentProject, stageRequest } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';

export function stageName(stage = ''): string {
  const name = STAGE_NAMES[stage as StageName];
  return name ? translated(name) : stage;
}

/** How far the open song is. */
export async function askStatus(): Promise<StageStatus | null> {
  await useProducePanel.getState().refreshStage?.();
  return useProducePanel.getState().orch;
}

let latest = 0;
const inTurn = createQueue();

const POLL_MS = 300;
const pause = () => new Promise((done) => setTimeout(done, POLL_MS));

async function settle(on: boolean, isCurrent: () => boolean, wait: number): Promise<boolean> {
  const project = currentProject();
  const until = Date.now() + wait;
  let status = await askStatus();
  while (!status?.started) {
    if (!on || Date.now() >= until || !isCurrent() || currentProject() !== project) return !on;
    await pause();
    status = await askStatus();
  }
  for (let attempt = 0; attempt < 2 && isCurrent(); attempt++) {
    if (status?.policy?.unattendedStall === on) return true;
    await stageRequest({ action: 'set_policy', unattendedStall: on }, { quiet: true });
    status = await askStatus();
  }
  return status?.policy?.unattendedStall === on;
}

/**
 * The user's consent that full auto passes a stage which it can't finish. It comes from the user's own switch and from
 * nowhere else. Stages that have not begun are waited for, up to `wait` milliseconds. Tells whether it is as wished.
 */
export function setUnattendedStall(on: boolean, wait = 0): Promise<boolean> {
  const own = ++latest;
  return inTurn(() => settle(on, () => own === latest, wait));
}
