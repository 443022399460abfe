/*
 * Shows a track's singer on a button whose menu gives the track another. The list and the changes
 * under way come from the shared voicebank store. A choice goes to `changeVoicebank`, which notes
 * its progress in `pending` under the track's id, and the button shows a spinner for as long as
 * that entry stands.
 */
import './singers.css';
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { ChevronDown, Library, LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { canEditProject } from '../session/index.ts';
import { languageLabel } from '../sounds/index.ts';
import { SINGERS, showPanelPage } from '../state/index.ts';
import { changeVoicebank } from './change.ts';
import { type InstalledVoicebank, matchVoicebank, singerLabel, useVoicebanks } from './voicebanks.ts';

/**
 * The voice without an asset is chosen by an empty `vocal`. A bank sends its backend too, and its
 * `vocal` holds nothing but the voicebank, so the earlier singer's speaker isn't carried over.
 */
function choose(track: TrackRow, bank: InstalledVoicebank): void {
  const { asset, type } = bank;
  const source = asset ? { vocalBackend: type, vocal: { voicebank: asset } } : { vocal: {} };
  void changeVoicebank(track, { cmd: 'updateTrack', trackId: track.id, ...source }, bank);
}

/** The user's own singers, then the others by language. */
export function voicebankMenu(
  track: TrackRow,
  current: InstalledVoicebank | null,
  list: readonly InstalledVoicebank[],
): MenuItem[] {
  const itemsOf = (banks: readonly InstalledVoicebank[]) =>
    banks.flatMap((bank, index): MenuItem[] => {
      const { key, name, range, group } = bank;
      // Compares with the bank just before, so banks of one group must stand together: A, A, B
      // gives two headings, but A, B, A gives three.
      const isNewGroup = group !== '' && group !== banks[index - 1]?.group;
      return [
        ...(isNewGroup ? [{ heading: group }] : []),
        {
          id: key,
          label: name,
          checked: bank === current,
          radio: true,
          ...(range && { keys: range }),
          disabled: !canEditProject(),
          run: () => choose(track, bank),
        },
      ];
    });
  const mine = list.filter((bank) => bank.mine);
  // Only the first language counts, so a bank for two languages is listed once. Banks that name
  // none, the engine's own voice among them, share the key undefined and get the heading without a
  // language.
  const byLanguage = Map.groupBy(
    list.filter((bank) => !bank.mine),
    ({ langs }) => langs[0],
  );
  const items = [
    ...(mine.length > 0 ? [{ heading: tx('我的') }, ...itemsOf(mine)] : []),
    ...[...byLanguage].flatMap(([lang, banks]) => [
      { heading: lang ? tx('已安装 · {lang}', { lang: languageLabel(lang) }) : tx('已安装') },
      ...itemsOf(banks),
    ]),
  ];
  return [
    ...items,
    ...(items.length > 0 ? [{ separator: true as const }] : []),
    {
      id: 'open-library',
      label: tx('打开资源库…'),
      icon: <Library size={15} aria-hidden />,
      run: () => showPanelPage('library', SINGERS),
    },
  ];
}

interface VoicebankButtonProps {
  project: ProjectClient;
  track: TrackRow;
  compact?: boolean;
  disabled?: boolean;
}

/** Names a voice's singer, and offers the others. */
export function VoicebankButton({ project, track, compact = false, disabled = false }: VoicebankButtonProps) {
  const { list, pending } = useVoicebanks(project);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const label = singerLabel(track, list);
  const title = tx('声库') + (label && tx('：') + label);
  const change = pending[track.id];
  // `matchVoicebank` gives null for a track without a voicebank. The entry without an asset is
  // looked up here instead, or nothing in the menu would be checked.
  const current = track.vocal?.voicebank?.path
    ? matchVoicebank(track, list)
    : (list.find(({ asset }) => asset === null) ?? null);
  return (
    <>
      <button
        type="button"
        className={`mu-bank-btn${compact ? ' compact' : ''}`}
        data-track-bank={track.id}
        data-synth={change?.phase}
        title={title}
        aria-label={title}
        aria-haspopup="menu"
        disabled={disabled}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={(event) => {
          // Measured at the click, since scrolling or layout may have moved the button. The menu
          // opens 4 pixels below its left corner.
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: bottom + 4 });
        }}
      >
        <span>{label || '—'}</span>
        {change ? (
          <LoaderCircle size={11} className="spin" role="progressbar" aria-label={tx('合成中')} />
        ) : (
          <ChevronDown size={11} aria-hidden />
        )}
      </button>
      {menu && (
        <PopupMenu
          {...menu}
          className="mu-bank-menu"
          label={tx('声库')}
          items={voicebankMenu(track, current, list)}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}
