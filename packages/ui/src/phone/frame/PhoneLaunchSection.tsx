/*
 * Settings for what the phone app opens with: a switch for the practice feed and, once that is on
 * and there are several sets, a picker for the set. Both write straight to the stored preferences.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { PickerRow, Section, SwitchRow } from '../../kit/controls/index.ts';
import { ALL_SETS } from '../../library/practice/index.ts';
import { startFlag, startSet } from './practice-start.ts';

/** What the phone app shows first. */
export function PhoneLaunchSection() {
  // The value is unused; reading it renders the section again when `rev` changes, so the list of
  // sets is read anew.
  useAppStore((app) => app.rev);
  const vault = useAppStore((app) => app.vault);
  const on = startFlag.use() === '1';
  const chosen = startSet.use();
  const sets = [...(vault?.sets.values() ?? [])];
  return (
    <Section title={tx('打开时')}>
      <SwitchRow label={tx('直接刷短剧')} checked={on} onChange={(checked) => startFlag.set(checked ? '1' : '0')} />
      {on && sets.length > 1 && (
        <PickerRow
          label={tx('集合')}
          title={tx('打开时刷哪个集合')}
          value={chosen}
          options={[
            { value: '', label: tx('上次刷的') },
            { value: ALL_SETS, label: tx('全部集合') },
            ...sets.map(({ id, meta }) => ({ value: id, label: meta.name })),
          ]}
          onChange={(set) => startSet.set(set)}
        />
      )}
    </Section>
  );
}
