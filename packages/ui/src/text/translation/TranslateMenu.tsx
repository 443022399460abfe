/*
 * Draws the popup with the options of translation, and a separate row for translating on hover.
 * The rows read the shared settings through a hook and write each change back as a patch of one
 * field, so no choice is kept here; on and off belongs to the caller. A menu that opens upward is
 * placed by its lower edge, which needs its measured height and so has to wait until it is
 * rendered.
 */
import './translation.css';
import { glyphShortcuts, LANGS, tx } from '@lumivane/core/i18n';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { MenuLayer, PickerRow, SwitchRow } from '../../kit/controls/index.ts';
import { patchTrSettings, type TrSettings, useTrSettings } from './settings.ts';

export const MENU_WIDTH = 300;

export interface MenuPlace {
  x: number;
  y: number;
  /** `y` is the menu's lower edge. */
  upward?: boolean;
}

interface TranslateMenuProps extends MenuPlace {
  /** Whether what is read is being translated. */
  on: boolean;
  onToggle: () => void;
  onClose: () => void;
  /** Further rows. */
  children?: ReactNode;
}

/** The options of translation. */
export function TranslateMenu({ x, y, upward, on, onToggle, onClose, children }: TranslateMenuProps) {
  const { trOnly, trDim, trTo, trEngine } = useTrSettings();
  // The first separator gives access to the menu's element, its parent, so it has to stay a direct
  // child of it.
  const line = useRef<HTMLHRElement>(null);
  // Without a dependency list this runs after each render, since further rows can change the
  // height. With y at 500, a height of 320 puts the top at 180, while 600 would leave the window
  // and stops at 8.
  useLayoutEffect(() => {
    const menu = line.current?.parentElement;
    if (menu && upward) menu.style.top = `${Math.max(8, y - menu.offsetHeight)}px`;
  });
  return (
    <MenuLayer x={x} y={y} role="dialog" label={tx('翻译选项')} className="translate-menu" onClose={onClose}>
      <SwitchRow label={tx('翻译')} checked={on} onChange={onToggle} />
      <hr ref={line} className="menu-sep" />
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

export function HoverRow() {
  const { trHover } = useTrSettings();
  return (
    <SwitchRow
      label={glyphShortcuts(tx('按住 ⇧ 悬停翻译一段'))}
      checked={trHover}
      onChange={(trHover) => patchTrSettings({ trHover })}
    />
  );
}
