import { tx } from '@lumivane/core/i18n';
import { Sparkles } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { useNarrow } from '../../kit/appearance/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { askAssistant } from '../../library/reading/index.ts';

export function AssistantButton() {
  const open = useAppStore((app) => app.inspectorOpen && app.inspectorTab === 'ai');
  // The narrow bar has no room for it, and the side panel's tab does the same.
  if (useNarrow()) return null;
  return (
    <IconButton
      label={tx('AI 助手')}
      className={open ? 'on' : undefined}
      aria-pressed={open}
      onClick={() => (open ? useAppStore.getState().patch({ inspectorOpen: false }) : void askAssistant({ cards: [] }))}
    >
      <Sparkles size={16} aria-hidden />
    </IconButton>
  );
}
