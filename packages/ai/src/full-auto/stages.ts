import type { AutoRun } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { STAGE_NAMES, STAGES, type StageName } from '@lumivane/core/music';

/** From 1, in the order of the work; 0 for a stage that nobody knows. */
export const autoStageNo = (stage: string): number => STAGES.indexOf(stage as StageName) + 1;

const stageText = (stage: string | undefined) =>
  stage === undefined
    ? mt('开头', 'the start')
    : mt(`「${STAGE_NAMES[stage as StageName]?.zh ?? stage}」阶段`, `the ${stage} stage`);

/** Engines put a code before what they say. It is meant for programs. */
const withoutCode = (reason: string): string => reason.replace(/^\[[\w.]+\]\s*/, '');

/** How a run ended, in one sentence for the user and for the agent that goes on from there. */
export function autoSummary(
  { state, stage, requests, reason = '' }: AutoRun,
  forced: number,
  complete: boolean,
  files: readonly string[] = [],
): string {
  const why = withoutCode(reason);
  if (state === 'blocked') return why;
  const place = stageText(stage);
  const named = files.map((file) => `\`${file}\``);
  const written = named.length > 0 ? mt(`成品：${named.join('、')}。`, ` The finished song: ${named.join(', ')}.`) : '';
  if (complete)
    return `${mt(
      `全自动做完了：整首已经走完所有阶段，用了 ${requests} 次模型请求${forced ? `，其中 ${forced} 处卡住后由系统代为推进` : ''}。`,
      `Full auto finished: the song went through every stage in ${requests} model requests${forced ? `, ${forced} stalls were pushed through for you` : ''}.`,
    )}${written}`;
  if (state === 'taken')
    return mt(
      `全自动被用户接手，停在${place}。之后由对话继续。`,
      `Full auto was taken over by the user at ${place}. The conversation continues from here.`,
    );
  if (state === 'stopped')
    return mt(
      `全自动被用户停下，停在${place}，已做的都留在工程里。`,
      `Full auto was stopped by the user at ${place}; what was done stays in the project.`,
    );
  return mt(`全自动停在${place}${why && `（${why}）`}。`, `Full auto stopped at ${place}${why && ` (${why})`}.`);
}
