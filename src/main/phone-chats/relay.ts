/*
 * Turns a phone's message, settings change or chat transfer into a turn request and runs it
 * through a window. Both methods start from the same base request but learn of success
 * differently. A start settles by the `started` signal and the end of the turn, a transfer by the
 * JSON text that its turn returns.
 */
import type { CliTurnRequest } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import type { cliTurn } from '../outside-agents/index.ts';
import type { Submission, TransferOutcome, TransferSubmission } from './asking.ts';

const START_LIMIT = 30_000;
const TRANSFER_LIMIT = 120_000;

type Window = Pick<AppWindow, 'sendWithPort'>;

const requestOf = (id: string, project: string, prompt: string, receipt: string): CliTurnRequest => ({
  ...{ list: false, interactive: true, project, prompt, resume: id },
  ...{ remoteReply: true, remoteReceipt: receipt },
});

/** Hands what phones send to a window, which does it as if it were typed there. */
export function createPhoneRelay(
  run: typeof cliTurn,
  approves: (device: string) => boolean,
  relayRestricted: (message: string) => void,
  /** The ids of the messages that wait in a chat. */
  waitingIn: (id: string) => string[],
) {
  return {
    /** Resolves when the window has stored the message, while its turn goes on, or has applied the settings. */
    start(window: Window, { device, text, receipt, target }: Submission): Promise<void> {
      const { id, project, shell, session, harness, firstPerm, perm, steer, settingsOnly } = target;
      // A resume concerns messages that already wait, so their ids are marked instead of this
      // request's receipt. With 'a' and 'b' waiting, a device that may not approve gets both
      // passed to `relayRestricted` before the turn runs.
      const sent = steer === 'resume' ? waitingIn(id) : [receipt];
      if (!approves(device)) sent.forEach(relayRestricted);
      const request: CliTurnRequest = {
        ...requestOf(id, project, text, receipt),
        expectedShell: shell,
        ...(session && { expectedSession: session }),
        ...(harness && { remoteHarness: harness }),
        ...(firstPerm && { remoteFirst: firstPerm }),
        ...(perm && { remotePerm: perm }),
        ...(approves(device) && { remoteApproves: true }),
        ...(steer && { remoteSteer: steer }),
        ...(settingsOnly && { remoteSettings: true }),
      };
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      const cancel = new AbortController();
      // Bounds the wait for `started`, not the turn: the timer is cleared there, so a long answer
      // is not cut off after 30 seconds.
      const timer = setTimeout(() => cancel.abort(), START_LIMIT);
      let isStored = false;
      const turn = run(window, request, cancel.signal, {
        onInput() {},
        progress() {},
        started(chat) {
          clearTimeout(timer);
          // A turn that starts in another chat is refused and aborted. The promise is then already
          // rejected, so what `ended` does later changes nothing.
          isStored = chat === id;
          if (isStored) return;
          reject(new Error(tx('会话已变更')));
          cancel.abort();
        },
      });
      // A settings change succeeds when its turn ends, even without `started`. A message whose
      // turn ends without it is rejected.
      const ended = () => (settingsOnly || isStored ? resolve() : reject(new Error(tx('桌面没有确认这条回复'))));
      // The window ends the request as soon as it has said so, and takes the chat's next one only then.
      turn.then(ended, (error) => (isStored ? resolve() : reject(error))).finally(() => clearTimeout(timer));
      return promise;
    },

    async transfer(window: Window, submission: TransferSubmission): Promise<TransferOutcome> {
      const { id, project, receipt, session, shell, from, to, undo } = submission;
      const request: CliTurnRequest = {
        ...requestOf(id, project, '', receipt),
        ...{ expectedSession: session, expectedShell: shell, remoteFrom: from },
        remoteTransfer: undo ? { undo } : { to: to! },
      };
      const signal = AbortSignal.timeout(TRANSFER_LIMIT);
      const answer = parseJson(await run(window, request, signal, { onInput() {}, progress() {} }));
      // The answer is JSON whose `text` is JSON again. Without a text, '{}' stands in and fails
      // the check of `chat` below.
      const outcome = parseJson(isRecord(answer) && typeof answer.text === 'string' ? answer.text : '{}');
      const { chat, shell: next, name, removed } = isRecord(outcome) ? outcome : {};
      if (typeof chat !== 'string' || !/^[\w-]{1,128}$/.test(chat) || typeof next !== 'string')
        throw new Error(tx('桌面没有确认这次转接'));
      // `removed` is passed on for a literal true alone, because the caller decides by it whether
      // to note the chat in its ledger.
      return { chat, shell: next, ...(typeof name === 'string' && { name }), ...(removed === true && { removed }) };
    },
  };
}
