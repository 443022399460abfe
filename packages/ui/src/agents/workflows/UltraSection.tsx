/*
 * Lets the user pick how many agents work at once. The choice is read from the AI status and
 * written back through `changeAiSettings`; the empty option becomes 0 as a number and is stored as
 * null, which means automatic.
 */
import { tx } from '@lumivane/core/i18n';
import { PickerRow, Section } from '../../kit/controls/index.ts';
import { changeAiSettings, useAiStatus } from '../models/index.ts';

const USUAL_COUNTS = [1, 2, 4, 6, 8, 12, 16];

export default function UltraSection() {
  const chosen = useAiStatus()?.settings.ultraConcurrency;
  // A stored count outside the usual ones, say 3, is added so that the picker can show it. The set
  // drops duplicates, and the compare function keeps 12 from sorting before 2.
  const counts = [...new Set([...USUAL_COUNTS, chosen || 1])].sort((a, b) => a - b);
  return (
    <Section title="Ruzov Azir">
      <PickerRow
        label={tx('同时工作的 agent 数')}
        value={String(chosen ?? '')}
        options={[
          { value: '', label: tx('自动') },
          ...counts.map((count) => ({ value: `${count}`, label: `${count}` })),
        ]}
        onChange={(value) => void changeAiSettings({ ultraConcurrency: Number(value) || null })}
      />
    </Section>
  );
}
