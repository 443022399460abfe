import { translated } from '@lumivane/core/i18n';
import { STAGE_NAMES, STAGES, type StageName, type StageStatus } from '@lumivane/core/music';
import { capability, currentProject, fieldsOf, listOf, stageRequest, textOf, textsOf } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';

export const stageLabel = (stage: string): string => {
  const name = STAGE_NAMES[stage as StageName];
  return name ? translated(name) : stage;
};

/** In the order in which agents go through them. */
export const stageOptions = (): [StageName, string][] => STAGES.map((stage) => [stage, stageLabel(stage)]);

/** Those to which the agents' work can be sent back from one. */
export function earlierStages(current: StageName | null | undefined): [StageName, string][] {
  const at = STAGES.indexOf(current as StageName);
  return stageOptions().slice(0, Math.max(at, 0));
}

const remarksOf = (value: unknown) =>
  listOf(value).map(({ code, message, fixHint }) => ({
    code: textOf(code),
    message: textOf(message),
    ...(textOf(fixHint) && { fixHint: textOf(fixHint) }),
  }));

/** Lists that views go through are there, whatever the engine has left out. */
function readStageStatus(reply: unknown): StageStatus | null {
  const fields = fieldsOf(reply);
  if (!fields) return null;
  const exitCheck = fieldsOf(fields.exitCheck);
  const singability = fieldsOf(fields.singability);
  const items = listOf(exitCheck?.items).map((item, index) => ({
    ...remarksOf(exitCheck?.items)[index]!,
    ok: item.ok === true,
    warn: item.warn === true,
  }));
  return {
    ...(fields as unknown as StageStatus),
    started: fields.started === true,
    stage: (textOf(fields.stage) || null) as StageName | null,
    exitCheck: exitCheck && { ok: exitCheck.ok === true, items },
    singability: singability
      ? {
          tracks: listOf(singability.tracks).map(({ trackId, warnings }) => ({
            trackId: textOf(trackId),
            warnings: remarksOf(warnings),
          })),
          blocking: textsOf(singability.blocking),
        }
      : undefined,
  };
}

/** Asks how far the agents' work on the song is. */
export async function refreshStage(): Promise<void> {
  const project = currentProject();
  const reply = project && capability('stages') ? await stageRequest({ action: 'status' }, { quiet: true }) : null;
  if (currentProject() !== project) return;
  const orch = readStageStatus(reply);
  // One failed question doesn't take the cards away.
  if (orch || !project) useProducePanel.setState({ orch });
}

/** What the stage may end with, but should not. */
export const exitWarnings = (status: StageStatus | null) =>
  status?.exitCheck?.items.filter(({ ok, warn }) => !ok && warn) ?? [];

/** Whether a remark keeps the stage from ending. Few short notes are part of what makes a rhythm hard to sing. */
export const isBlocking = (code: string, blocking: readonly string[]): boolean =>
  blocking.includes(code) || (code === 'sing.few_short_notes' && blocking.includes('sing.rhythm'));
