/*
 * Lists the shortcuts of the modes available here, in groups, and changes their keys. A row
 * reports the wanted keys to `choose`, which has `why` look for a reason to refuse them and then
 * either saves the binding or keeps the reason for that row to show. A button with a confirmation
 * clears all of the user's own bindings at once.
 */
import { keyName, tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { availableModes, useAppStore, useViews } from '../../frame/app/index.ts';
import { ConfirmDialog, Section } from '../../kit/controls/index.ts';
import {
  defaultBinding,
  findShortcutConflict,
  formatShortcut,
  groupTitle,
  isMac,
  ownBindings,
  SHORTCUT_CATALOG,
  type ShortcutEntry,
  setBinding,
} from '../../kit/shortcuts/index.ts';
import { blocksEditing, blocksTyping } from './blocks-typing.ts';
import { ShortcutRow } from './ShortcutRow.tsx';

/** Every shortcut that does something here, with its keys. */
export function ShortcutsSection() {
  // Also renders the rows again after a change, as they read their keys without subscribing.
  const own = ownBindings.use();
  // The map builds a new array each time, so useShallow compares the items; otherwise equal lists
  // would count as a change.
  const modes = useAppStore(useShallow((app) => availableModes(app).map(({ id }) => id)));
  const [refused, setRefused] = useState<{ id: string; why: string } | null>(null);
  const [asking, setAsking] = useState(false);
  const has = (mode: ShortcutEntry['mode']) => mode === undefined || modes.includes(mode);
  const [search] = useViews('search');
  // The search shortcut is listed only while a search view exists.
  const offered = SHORTCUT_CATALOG.filter(({ id, mode }) => has(mode) && (id !== 'search' || search));
  // A Map keeps the order of insertion, so groups and their entries follow the catalogue.
  const groups = Map.groupBy(offered, ({ group }) => group);

  // Gives the reason for refusing keys, or null when they are free. For a shortcut that also works
  // within texts, Shift+A is refused as typing; Mod+C gets past that test but is refused as
  // editing, unless the group is music. Only then is another owner looked for.
  const why = (entry: ShortcutEntry, binding: string): string | null => {
    const combo = formatShortcut(binding);
    if (blocksTyping(entry, binding))
      return tx('{combo} 会挡住打字，请加上 {keys}。', { combo, keys: isMac() ? '⌘' : keyName('Ctrl') });
    if (blocksEditing(entry, binding)) return tx('编辑文字要用到 {combo}，请换一个。', { combo });
    const features = { bot: has('bot'), music: has('music'), zarize: has('zarize'), browser: has('browser') };
    const owner = findShortcutConflict(binding, entry.id, features);
    if (!owner) return null;
    return tx('{combo} 已经是「{label}」的快捷键，换一个，或者先改掉那一个。', { combo, label: owner.label() });
  };
  const choose = (entry: ShortcutEntry, binding: string | null) => {
    // The default is checked as well, since another shortcut may have taken its keys in the
    // meantime. An empty text means no keys and needs no check.
    const wanted = binding ?? defaultBinding(entry.id);
    const fault = wanted ? why(entry, wanted) : null;
    // One refusal is kept for the whole section, so the next choice in any row replaces or clears
    // it.
    setRefused(fault === null ? null : { id: entry.id, why: fault });
    // Passes on null itself, not the default's keys, so the entry is reset instead of getting an
    // own binding.
    if (fault === null) setBinding(entry.id, binding);
  };

  return (
    <>
      {[...groups].map(([group, entries]) => (
        <Section key={group} title={groupTitle(group)}>
          {entries.map((entry) => (
            <ShortcutRow
              key={entry.id}
              entry={entry}
              fault={refused?.id === entry.id ? refused.why : null}
              onChoose={(binding) => choose(entry, binding)}
            />
          ))}
        </Section>
      ))}
      <button type="button" className="btn s" disabled={Object.keys(own).length === 0} onClick={() => setAsking(true)}>
        {tx('全部恢复默认')}
      </button>
      {asking && (
        <ConfirmDialog
          title={tx('全部恢复默认')}
          message={tx('自己改过的快捷键都会变回原来的。')}
          ok={tx('全部恢复默认')}
          danger
          onDone={(confirmed) => {
            setAsking(false);
            if (confirmed) ownBindings.set({});
          }}
        />
      )}
    </>
  );
}
