/*
 * Draws the choice of delivery preset as a group of radio rows, each with links to the sources
 * behind its numbers. Nothing is stored here: the chosen id comes in from the parent and a click
 * goes back out through a callback. Platforms that are not verified follow as disabled buttons.
 */
import { tx } from '@lumivane/core/i18n';
import type { DeliveryPreset } from '@lumivane/core/music';
import { ExternalLink } from 'lucide-react';
import type { MusicBridge } from '../../kit/platform/index.ts';
import { reportMusicError } from '../session/index.ts';
import { type PresetTable, presetName, presetSpecs } from './presets.ts';

interface PresetRowProps {
  preset: DeliveryPreset;
  on: boolean;
  sources: PresetTable['sources'];
  /**
   * When undefined, the optional call skips the whole chain, so a click on a source link does
   * nothing.
   */
  library: MusicBridge['library'] | undefined;
  onChoose: () => void;
}

export function DeliveryPresetRow({ preset, on, sources, library, onChoose }: PresetRowProps) {
  // A key that the table lacks adds nothing: with the keys a and b and an entry for a alone, only
  // a's source gets a button.
  const known = preset.sources.flatMap((key) => sources[key] ?? []);
  return (
    <div className={on ? 'mu-dl-preset on' : 'mu-dl-preset'} data-preset={preset.id}>
      <label>
        <input type="radio" name="mu-dl-preset" checked={on} onChange={onChoose} />
        <span>
          <strong>{presetName(preset)}</strong>
          <small>{presetSpecs(preset)}</small>
        </span>
      </label>
      {known.map(({ title, url, checkedAt }) => (
        <button
          key={url}
          type="button"
          className="link"
          title={url}
          onClick={() => void library?.openUrl(url).catch(reportMusicError)}
        >
          {title} <ExternalLink size={12} aria-hidden /> {checkedAt}
        </button>
      ))}
    </div>
  );
}

interface DeliveryPresetsProps {
  table: PresetTable;
  /**
   * Must equal a preset's id for a row to be ticked; an unknown id leaves the whole group blank.
   */
  selected: string;
  library: MusicBridge['library'] | undefined;
  onSelect: (id: string) => void;
}

export function DeliveryPresets({ table, selected, library, onSelect }: DeliveryPresetsProps) {
  // With no such platform, the heading is left out too; otherwise the note is the button's
  // tooltip.
  const unverified = table.platforms.filter(({ verified }) => !verified);
  return (
    <section>
      <h3>{tx('交付预设')}</h3>
      <div role="radiogroup" aria-label={tx('交付预设')} className="mu-dl-presets">
        {table.presets.map((preset) => (
          <DeliveryPresetRow
            key={preset.id}
            preset={preset}
            on={preset.id === selected}
            sources={table.sources}
            library={library}
            onChoose={() => onSelect(preset.id)}
          />
        ))}
      </div>
      {unverified.length > 0 && (
        <>
          <h4>{tx('没有核对到出处的平台')}</h4>
          <p className="mu-dl-platforms">
            {unverified.map(({ id, name, note }) => (
              <button key={id} type="button" disabled title={note}>
                {name} <small>{tx('不可用')}</small>
              </button>
            ))}
          </p>
        </>
      )}
    </section>
  );
}
