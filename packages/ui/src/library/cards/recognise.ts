import { hasCode } from '@lumivane/core/failures';
import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { setOf } from '@lumivane/core/library';
import { mergeTexts } from '@lumivane/core/text';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

let toldOfMissingModel = false;

function explain(error: unknown, fallback: string): void {
  const { showToast } = useAppStore.getState();
  const message = cleanErrorText(error);
  // This host has no model service at all.
  if (message.startsWith('No handler for ')) return;
  if (!hasCode(error, 'no-model')) {
    showToast(tx('AI 识别失败，{fallback}：{msg}', { fallback, msg: message }));
  } else if (!toldOfMissingModel) {
    toldOfMissingModel = true;
    showToast(tx('还没设置 AI，{fallback}。在「设置」里登录后就能识别。', { fallback }));
  }
}

export const toBase64 = (bytes: Uint8Array): string => {
  let binary = '';
  for (let at = 0; at < bytes.length; at += 0x8000) binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(binary);
};

function setPending(card: string, pending: boolean): void {
  const { ocrPending, patch } = useAppStore.getState();
  const others = ocrPending.filter((key) => key !== card);
  patch({ ocrPending: pending ? [...others, card] : others });
}

/**
 * Has the model service read a card's picture; `apply` turns the text into changed fields of the card. The recognised
 * text and the step that made the card are undone together. `fallback` says what happens instead of a failure.
 */
export async function ocrCard(
  key: string,
  picture: () => Promise<Uint8Array>,
  hint: string,
  apply: (text: string, card: Card) => Partial<Card> | null,
  fallback: string,
): Promise<void> {
  const { platform, vault, edit } = useAppStore.getState();
  const ai = platform?.ai;
  if (!ai || !vault) return;
  const former = vault.card(key)?.excerpt ?? '';
  setPending(key, true);
  try {
    const text: unknown = await ai.ocr(toBase64(await picture()), hint || undefined);
    await vault.read(setOf(key));
    const card = vault.card(key);
    const changes = typeof text === 'string' && text && card ? apply(text, card) : null;
    if (!changes) return;
    await edit(
      tx('AI 识别'),
      (overlay) => {
        const now = overlay.card(key);
        if (!now) return;
        // What was written there meanwhile stays.
        const excerpt = mergeTexts(former, changes.excerpt ?? former, now.excerpt ?? '') || undefined;
        overlay.putCard({ ...now, ...changes, excerpt, updated: new Date().toISOString() });
      },
      ({ patches }) => patches.some((patch) => patch.kind === 'card' && patch.key === key && patch.before === null),
    );
  } catch (error) {
    explain(error, fallback);
  } finally {
    setPending(key, false);
  }
}
