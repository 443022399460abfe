/*
 * Finds out where a conversation can go and starts the move. `targetsOf` loads the conversation,
 * describes its source and asks the bridge; every refusal becomes an error with a sentence for the
 * user, which `useTransferTargets` returns as `refusal`. Its `go` passes the chosen target to
 * `transferChat`.
 */
import type { Blocked, TargetOption, TransferSource } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { loadChat, readHistory, sessionOf, useSession } from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';
import { corvash, useHub } from '../../hub/index.ts';
import { useAnswer } from '../../thread/index.ts';
import { transferChat, transferSourceOf, useTransfers } from './transfer.ts';

const blockedText = (reason: Blocked): string =>
  ({
    readOnly: tx('已归档的对话不能转接，请先取消归档'),
    wsl: tx('在 WSL 里不能转接'),
    noCwd: tx('找不到这段对话的项目文件夹，不能转接'),
    noSession: tx('这段对话里没有可转接的内容'),
  })[reason];

/** To be offered targets it is enough that there is a history, so one entry stands for it. */
function withSample(from: TransferSource, hasMessages: boolean): TransferSource {
  // One empty entry says that there is a history, an empty list that there is none. The source is
  // copied, not changed; one with the `pro` engine gets no sample and goes on as it is.
  const sample = hasMessages ? [{}] : [];
  if ('shell' in from) return { ...from, record: sample };
  return from.zazeduz.engine === 'pro' ? from : { zazeduz: { ...from.zazeduz, transcript: sample } };
}

async function targetsOf(key: string): Promise<TargetOption[]> {
  // Has to finish before `sessionOf` is read: with messages still unloaded, the sample would claim
  // an empty history.
  await loadChat(key);
  const { messages, archived: readOnly, engine, vibeMode = 'full' } = sessionOf(key);
  const source = transferSourceOf(key);
  if (!source) throw new Error(vibeMode === 'full' ? tx('这段对话不能转接') : tx('Reruvovid 的对话不能转接'));
  // `withSample` adds nothing for this engine, so its history is read before the question is
  // asked.
  if (engine === 'pro') await readHistory(key);
  const from = withSample(source.from, messages.length > 0);
  const answer = await corvash().canTransfer({ sid: key, root: source.root, from, readOnly });
  if ('error' in answer) throw new Error(answer.error);
  if (answer.reason) throw new Error(blockedText(answer.reason));
  return answer.targets;
}

export const targetLabel = ({ name, mode }: TargetOption): string =>
  mode === 'portable' ? tx('转接到 {name}（便携上下文）', { name }) : tx('转接到 {name}', { name });

/** Where a conversation can go, for a chooser that is open. Without `targets` and `refusal` they are being asked for. */
export function useTransferTargets(key: string, open = true) {
  // A running turn blocks the transfer, and the request to wait takes precedence over any failure.
  const running = useSession(key, (session) => session.running);
  const detections = useHub((hub) => hub.detections);
  const answer = useAnswer(open && !running ? key : '', () => targetsOf(key), detections);
  const targets = answer?.value;
  const failure = answer?.error ? cleanErrorText(answer.error) : undefined;

  /** Tells whether the conversation has moved. A failure is shown. */
  async function go(shell: string): Promise<boolean> {
    // Only a usable target is accepted. With a transfer of this conversation under way nothing
    // starts, so a second click can't move it twice; false then means that this call moved
    // nothing.
    const target = targets?.find((each) => each.ok && each.shell === shell);
    if (!target || useTransfers.getState()[key]) return false;
    return attempt(() => transferChat(key, target));
  }
  // Comes from the shared store and not from this hook, so the dialog and the menu both show a
  // transfer that the other began.
  const busy = useTransfers((transfers) => transfers[key]?.shell);
  return { targets, refusal: running ? tx('等这一轮做完再转接') : failure, busy, go };
}
