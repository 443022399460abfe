/*
 * Shows and edits the websites and sets that a routine may use unasked. The fields keep no copy of
 * their own: each change hands the parent a whole new `allow`, with the untouched half carried
 * over.
 */
import type { BotRoutine } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { MatchPills } from './Rules.tsx';

type Allow = BotRoutine['allow'];

/** What a routine may use without asking, beyond the words of its task. */
export function RoutineTargets({ allow: { hosts, sets } }: { allow: Allow }) {
  if (hosts.length + sets.length === 0) return null;
  return (
    <p className="bot-tags">
      <small>{tx('不用问就能用：')}</small>
      <MatchPills match={{ hosts, sets }} />
    </p>
  );
}

/** Whole addresses are pasted as well. */
const hostOf = (text: string): string => URL.parse(text.includes('://') ? text : `https://${text}`)?.hostname || text;

interface TargetFieldsProps {
  allow: Allow;
  onChange: (allow: Allow) => void;
}

export function RoutineTargetFields({ allow: { hosts, sets }, onChange }: TargetFieldsProps) {
  const vault = useAppStore((app) => app.vault);
  const known = [...(vault?.sets.values() ?? [])].map(({ id, meta }) => ({ id, name: meta.name || id }));
  // Ids that the vault doesn't hold are listed under the id itself; otherwise they would stay
  // allowed with no box to untick.
  const all = [...known, ...sets.filter((id) => !known.some((set) => set.id === id)).map((id) => ({ id, name: id }))];
  return (
    <details open={hosts.length + sets.length > 0}>
      <summary>{tx('不用问就能用的网站和集合')}</summary>
      <input
        className="text-input"
        aria-label={tx('网站')}
        placeholder="example.com, example.org"
        defaultValue={hosts.join(', ')}
        onChange={({ currentTarget: { value } }) =>
          onChange({
            sets,
            hosts: value
              .split(/[\s,，、]+/)
              .filter(Boolean)
              .map(hostOf),
          })
        }
      />
      <div className="card-options">
        {all.map(({ id, name }) => (
          <label key={id}>
            <input
              type="checkbox"
              checked={sets.includes(id)}
              onChange={({ currentTarget: { checked } }) =>
                onChange({ hosts, sets: checked ? [...sets, id] : sets.filter((one) => one !== id) })
              }
            />
            {name}
          </label>
        ))}
      </div>
    </details>
  );
}
