/*
 * Draws two controls for page translation: a split button and a row with a switch and a menu. Both
 * read whether the page is translated from the same hook, toggle it through the same function and
 * share their option rows. The toggle concerns one page's site, while the switches write the
 * translation settings, which hold for other pages too.
 */
import { tx } from '@lumivane/core/i18n';
import { Languages, SlidersHorizontal } from 'lucide-react';
import { useState } from 'react';
import { useStore } from 'zustand';
import { IconButton, SwitchRow } from '../../kit/controls/index.ts';
import { bindingOf, formatShortcut, ownBindings } from '../../kit/shortcuts/index.ts';
import { SubtitleOptions } from '../../library/media/index.ts';
import {
  HoverRow,
  type MenuPlace,
  patchTrSettings,
  TranslateMenu,
  TranslateSplitButton,
  useTrSettings,
} from '../../text/translation/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import { Switch } from '../controls/index.ts';
import type { GuestPage } from '../guest/index.ts';
import { toggleTranslation, useIsTranslated } from './pages.ts';

function PageRows() {
  const { trSubs } = useTrSettings();
  return (
    <>
      <HoverRow />
      <SwitchRow label={tx('视频双语字幕')} checked={trSubs} onChange={(trSubs) => patchTrSettings({ trSubs })} />
      {trSubs && <SubtitleOptions />}
    </>
  );
}

/**
 * Disabled away from web addresses, where a toggle would do nothing.
 */
export function PageTranslateButton({ page, className }: { page: GuestPage; className?: string }) {
  const on = useIsTranslated(page);
  const hasPage = useStore(page.store, ({ url }) => isWebAddress(url));
  const { trEnabled } = useTrSettings();
  // Nothing is taken from its result; the shortcut is read from the bindings in the next line.
  ownBindings.use();
  const keys = formatShortcut(bindingOf('web.translate'));
  // Comes after the hooks, because React needs them called in the same order at every render.
  if (!trEnabled) return null;
  return (
    <TranslateSplitButton
      on={on}
      label={keys ? `${tx('翻译网页')} (${keys})` : tx('翻译网页')}
      disabled={!hasPage}
      className={className}
      onToggle={() => toggleTranslation(page)}
    >
      <PageRows />
    </TranslateSplitButton>
  );
}

/**
 * Opens upward when the row starts in the lower half of the window. With a height of 800, a row
 * with top 500, bottom 532 and right 300 gives x 308, y 532 and upward.
 */
function placeBeside({ right, top, bottom }: DOMRect): MenuPlace {
  const upward = top > innerHeight / 2;
  return { x: right + 8, y: upward ? bottom : top, upward };
}

/** The built-in translation, among the extensions. */
export function TranslateExtItem({ page }: { page: GuestPage }) {
  const on = useIsTranslated(page);
  const { trEnabled } = useTrSettings();
  // Holds the menu's place and whether it is open in one: undefined means closed. The place is
  // measured from the whole row, the button's parent, at the click.
  const [menu, setMenu] = useState<MenuPlace>();
  return (
    <div className={trEnabled ? 'web-row' : 'web-row off'}>
      <span className="web-row-main" title={tx('内置的网页翻译：双语对照、悬停翻译、视频双语字幕')}>
        <Languages className="web-icon" size={16} aria-hidden />
        {tx('翻译')}
      </span>
      {trEnabled && (
        <IconButton
          label={tx('翻译选项')}
          onClick={({ currentTarget }) => setMenu(placeBeside(currentTarget.parentElement!.getBoundingClientRect()))}
        >
          <SlidersHorizontal size={14} aria-hidden />
        </IconButton>
      )}
      <Switch
        label={tx('翻译')}
        title={trEnabled ? tx('停用⟨动作⟩') : tx('启用⟨动作⟩')}
        checked={trEnabled}
        onChange={(trEnabled) => patchTrSettings({ trEnabled })}
      />
      {menu && (
        <TranslateMenu {...menu} on={on} onToggle={() => toggleTranslation(page)} onClose={() => setMenu(undefined)}>
          <PageRows />
        </TranslateMenu>
      )}
    </div>
  );
}
