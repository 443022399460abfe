import { tx } from '@lumivane/core/i18n';
import { ChevronDown, Languages, ScanText } from 'lucide-react';
import { useState } from 'react';
import { IconButton, SwitchRow } from '../../../kit/controls/index.ts';
import { patchTrSettings, TranslateMenu, useTrSettings } from '../../../text/translation/index.ts';
import type { ToolbarTool } from '../../reading-tools/index.ts';
import { useRecognition } from '../excerpt/recognition.ts';
import { useReader, useReaderState } from '../reader/reader.ts';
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
  const { trHover } = useTrSettings();
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const toggle = () => toggleTranslating(reader);
  return (
    <span className="pdf-translate-buttons">
      <IconButton label={tx('翻译')} pressed={translating} onClick={toggle}>
        <Languages size={17} aria-hidden />
      </IconButton>
      <IconButton
        label={tx('翻译选项')}
        pressed={menu !== null}
        onClick={({ currentTarget }) => {
          const { left, bottom } = currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: bottom + 4 });
        }}
      >
        <ChevronDown size={11} aria-hidden />
      </IconButton>
      {menu && (
        <TranslateMenu {...menu} on={translating} onToggle={toggle} onClose={() => setMenu(null)}>
          <SwitchRow
            label={tx('按住 ⇧ 悬停翻译一段')}
            checked={trHover}
            onChange={(trHover) => patchTrSettings({ trHover })}
          />
        </TranslateMenu>
      )}
    </span>
  );
}
