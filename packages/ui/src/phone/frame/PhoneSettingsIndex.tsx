/*
 * Shows the settings pages as a list of buttons, split into sections under their group's name; a
 * tap calls the row's own `open`.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronRight } from 'lucide-react';
import type { SettingsRow } from '../../frame/app/index.ts';

/** Rows of the same group that follow one another. */
function groupsOf(rows: readonly SettingsRow[]): SettingsRow[][] {
  const groups: SettingsRow[][] = [];
  for (const row of rows) {
    const last = groups.at(-1);
    // Only neighbours are joined, and the order of rows is kept: groups A, A, B, A give three
    // sections, the last a second A. Rows without a group that follow one another share a section
    // with no heading.
    if (last && last[0]?.group === row.group) last.push(row);
    else groups.push([row]);
  }
  return groups;
}

/** The list of settings pages that a narrow window shows first. */
export function PhoneSettingsIndex({ rows }: { rows: SettingsRow[] }) {
  return (
    <nav className="phone-settings-index" aria-label={tx('设置')}>
      {groupsOf(rows).map((group) => (
        <section key={group[0]?.id}>
          {group[0]?.group && <h2>{group[0].group}</h2>}
          <div className="phone-settings-group">
            {group.map(({ id, name, icon: RowIcon, open }) => (
              <button key={id} type="button" onClick={open}>
                <RowIcon size={18} aria-hidden />
                <span>{name}</span>
                <ChevronRight size={16} aria-hidden />
              </button>
            ))}
          </div>
        </section>
      ))}
    </nav>
  );
}
