import { tx } from '@lumivane/core/i18n';
import { Brain } from 'lucide-react';
import { effortLabel } from '../models/index.ts';
import { Dial, DialItem } from './Dial.tsx';

interface EffortDialProps<Level extends string> {
  levels: readonly Level[];
  /** Undefined for the default, null when something else takes its place. */
  chosen: Level | undefined | null;
  value: string;
  detail?: string;
  /** What an entry says besides its name; the default one has no level. */
  more: (level?: Level) => { aside?: string; note?: string } | undefined;
  onPick: (level?: Level) => void;
}

/** Shown for a model that offers more than one level. */
export function EffortDial<Level extends string>(props: EffortDialProps<Level>) {
  const { levels, chosen, value, detail, more, onPick } = props;
  if (levels.length < 2) return null;
  return (
    <Dial
      name={tx('推理强度')}
      value={value}
      detail={detail ?? tx('推理强度：越高越慢、越贵，也越仔细')}
      icon={Brain}
      className="effort-dial"
    >
      {(close) =>
        [undefined, ...levels].map((level) => (
          <DialItem
            key={level ?? ''}
            label={level ? effortLabel(level) : tx('默认')}
            {...more(level)}
            checked={level === chosen}
            onPick={() => {
              close();
              onPick(level);
            }}
          />
        ))
      }
    </Dial>
  );
}
