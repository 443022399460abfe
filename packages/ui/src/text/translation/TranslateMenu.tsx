import './translation.css';
import { LANGS, tx } from '@lumivane/core/i18n';
import type { ReactNode } from 'react';
import { MenuLayer, PickerRow, SwitchRow } from '../../kit/controls/index.ts';
import { patchTrSettings, type TrSettings, useTrSettings } from './settings.ts';

interface TranslateMenuProps {
  x: number;
  y: number;
  /** Whether what is read is being translated. */
  on: boolean;
  onToggle: () => void;
  onClose: () => void;
  /** Further rows. */
  children?: ReactNode;
}

/** The options of translation. */
export function TranslateMenu({ x, y, on, onToggle, onClose, children }: TranslateMenuProps) {
  const { trOnly, trDim, trTo, trEngine } = useTrSettings();
  return (
    <MenuLayer x={x} y={y} role="dialog" label={tx('翻译选项')} className="translate-menu" onClose={onClose}>
      <SwitchRow label={tx('翻译')} checked={on} onChange={onToggle} />
      <hr className="menu-sep" />
      <SwitchRow label={tx('只显示译文')} checked={trOnly} onChange={(trOnly) => patchTrSettings({ trOnly })} />
      <SwitchRow label={tx('译文半透明')} checked={trDim} onChange={(trDim) => patchTrSettings({ trDim })} />
      {children}
      <hr className="menu-sep" />
      <PickerRow<TrSettings['trTo']>
        label={tx('译成')}
        value={trTo}
        options={[{ value: '', label: tx('跟界面语言') }, ...LANGS.map(({ id, name }) => ({ value: id, label: name }))]}
        onChange={(trTo) => patchTrSettings({ trTo })}
      />
      <PickerRow<TrSettings['trEngine']>
        label={tx('翻译用')}
        value={trEngine}
        options={[
          { value: 'auto', label: tx('自动') },
          { value: 'ai', label: tx('AI 模型') },
          { value: 'google', label: tx('Google 翻译') },
        ]}
        onChange={(trEngine) => patchTrSettings({ trEngine })}
      />
    </MenuLayer>
  );
}
