/*
 * Lets the user pick a model for each tier of one shell. The list comes from the shell, while the
 * choices live in the shared `tierChoices`; `shownChoice` and `storedChoice` translate between
 * what is stored and what the picker shows.
 */
import type { ShellId, ShellModels } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { PickerRow, Section } from '../../kit/controls/index.ts';
import { corvash, useHub } from './store.ts';
import { NO_TIER, offeredModels, shownChoice, storedChoice, tierChoices, tierLabels } from './tiers.ts';

export function ModelTierSection({ shell, name }: { shell: ShellId; name: string }) {
  const [list, setList] = useState<ShellModels>();
  const detections = useHub((hub) => hub.detections);
  const choices = tierChoices.use();

  // biome-ignore lint/correctness/useExhaustiveDependencies: other settings or another version bring other models
  useEffect(() => {
    // Cleared when the shell or the detections change or the section goes away, so a slow answer
    // to an earlier request can't replace a newer list.
    let current = true;
    corvash()
      .models(shell)
      .then((answer) => current && setList(answer), console.warn);
    return () => {
      current = false;
    };
  }, [shell, detections]);
  if (!list) return null;

  const offered = offeredModels(list).map((model) => ({ value: model.id, label: model.name }));
  return (
    <Section title={tx('{name} 的模型档位', { name })}>
      {tierLabels().map(([tier, label]) => {
        const value = shownChoice(list, tier, choices[shell]?.[tier]);
        // A chosen model that the shell no longer lists stays visible.
        const isListed = value === NO_TIER || offered.some((option) => option.value === value);
        // Choices are written back as a whole, so both spreads are needed: the outer one keeps the
        // other shells, the inner one this shell's other tiers. With nothing stored yet, spreading
        // `undefined` simply adds nothing.
        return (
          <PickerRow
            key={tier}
            label={label}
            value={value}
            options={[
              ...offered,
              ...(isListed ? [] : [{ value, label: value }]),
              { value: NO_TIER, label: tx('不用这一档') },
            ]}
            onChange={(picked) =>
              tierChoices.set({ ...choices, [shell]: { ...choices[shell], [tier]: storedChoice(list, tier, picked) } })
            }
          />
        );
      })}
    </Section>
  );
}
