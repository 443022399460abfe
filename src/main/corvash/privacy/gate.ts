import type { DecideResult, HoldInfo, PendingHold, PrivacyChoice, PrivacySettings } from '@lumivane/core/channels';

export type PrivacyPolicy = () => PrivacySettings;
export type PrivacyGate = ReturnType<typeof createPrivacyGate>;

/** Where messages with hits wait for the user. It knows nothing of their content. */
export function createPrivacyGate(policy: PrivacyPolicy) {
  const holds = new Map<string, { shown: PendingHold; settle(choice: PrivacyChoice): void }>();

  return {
    hold: (sid: string, id: string, signal?: AbortSignal, info?: HoldInfo) =>
      new Promise<PrivacyChoice>((resolve) => {
        if (signal?.aborted) return resolve('cancel');
        const onAbort = () => settle('cancel');
        function settle(choice: PrivacyChoice): void {
          holds.delete(id);
          signal?.removeEventListener('abort', onAbort);
          resolve(choice);
        }
        holds.set(id, { shown: { sid, id, ...info }, settle });
        signal?.addEventListener('abort', onAbort);
      }),

    /** The first answer wins. One that the settings refuse leaves the hold open. */
    decide(sid: string, id: string, choice: unknown): DecideResult {
      if (choice !== 'send' && choice !== 'local' && choice !== 'cancel') return 'bad';
      const hold = holds.get(id);
      if (hold?.shown.sid !== sid) return 'gone';
      if (choice === 'send' && policy().block) return 'blocked';
      if (choice === 'local' && !policy().local) return 'nolocal';
      hold.settle(choice);
      return 'ok';
    },

    pending: (sid?: string): PendingHold[] =>
      [...holds.values()].map(({ shown }) => shown).filter((shown) => sid === undefined || shown.sid === sid),

    cancel(sid: string): void {
      for (const { shown, settle } of holds.values()) if (shown.sid === sid) settle('cancel');
    },
  };
}
