import { tx } from '@lumivane/core/i18n';
import { Sparkles } from 'lucide-react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';

/** Words of a source. `page` counts a document's sections, from 1 too. */
export interface SourceSelection {
  source: string;
  page: number;
  text: string;
}

/** What the user wants to ask the assistant about: cards by their keys, selected words, or a PNG picture. */
export type AskSubject = { cards: string[] } | { selection: SourceSelection } | { picture: Blob };

let assistant: ((subject: AskSubject) => Promise<void>) | undefined;

export function registerAssistant(take: NonNullable<typeof assistant>): void {
  assistant = take;
}

export function hasAssistant(): boolean {
  const { platform, mode } = useAppStore.getState();
  return assistant !== undefined && platform?.agent !== undefined && mode === 'reading';
}

/** Opens the assistant with the subject attached to the next message. */
export async function askAssistant(subject: AskSubject | Promise<AskSubject>): Promise<void> {
  try {
    await assistant?.(await subject);
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
  }
}

/** Absent where there is no assistant. */
export function AskButton({ subject }: { subject: () => AskSubject | Promise<AskSubject> }) {
  if (!hasAssistant()) return null;
  return (
    <IconButton label={tx('问 AI')} onClick={() => void askAssistant(subject())}>
      <Sparkles size={15} aria-hidden />
    </IconButton>
  );
}
