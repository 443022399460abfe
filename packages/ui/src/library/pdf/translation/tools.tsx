import { tx } from '@lumivane/core/i18n';
import { ScanText } from 'lucide-react';
import { HoverRow, TranslateSplitButton } from '../../../text/translation/index.ts';
import type { ToolbarTool } from '../../reading-tools/index.ts';
import { useRecognition } from '../recognition.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { toggleTranslating, translateCurrentPicture } from './use-translation.ts';

/** The tool that translates a page from its picture, where there is a model to ask. */
export function usePictureTranslation(): ToolbarTool[] {
  const reader = useReader();
  const busy = useReaderState(({ opened, page, translations }) =>
    opened ? translations.some((band) => band.page === page && band.md && band.st === 'loading') : true,
  );
  const tool = {
    id: 'translate-picture',
    icon: <ScanText size={17} aria-hidden />,
    label: tx('按图翻译这一页'),
    disabled: busy,
    onClick: () => translateCurrentPicture(reader),
  };
  return useRecognition() ? [tool] : [];
}

/** Switches translation on and off, and opens its options. */
export function TranslateButtons() {
  const reader = useReader();
  const translating = useReaderState((state) => state.translating);
  return (
    <TranslateSplitButton on={translating} iconSize={17} onToggle={() => toggleTranslating(reader)}>
      <HoverRow />
    </TranslateSplitButton>
  );
}
