/*
 * Offers the loaded subtitle tracks as a radio list, with entries to turn them off or add another.
 * Picking passes a track's path to `choose`, and the empty text stands for off. With no tracks the
 * button calls `add` directly instead of opening a menu.
 */
import { getLang, tx } from '@lumivane/core/i18n';
import { extOf } from '@lumivane/core/library';
import { Captions } from 'lucide-react';
import type { MenuItem } from '../../../kit/controls/index.ts';
import { BarMenu } from '../BarMenu.tsx';
import type { SubtitleTracks, Track } from './tracks.ts';

function languageName(tag: string): string {
  if (tag === 'und') return tx('字幕');
  // `Intl.DisplayNames` throws on a malformed tag, and the tag comes from a file name, so the raw
  // tag is then the label. Underscores become hyphens first: `zh_CN` is looked up as `zh-CN`.
  try {
    return new Intl.DisplayNames(getLang(), { type: 'language' }).of(tag.replaceAll('_', '-')) ?? tag;
  } catch {
    return tag;
  }
}

function labelOf({ lang = 'und' }: Track): string {
  // Splits off a trailing number of one or two digits: `en-2` gives `en` and `2`. `zh-CN` and
  // `es-419` do not match, so they stay whole as language tags.
  const [, tag = lang, count] = /^(.+)-(\d{1,2})$/.exec(lang) ?? [];
  return count ? `${languageName(tag)} ${count}` : languageName(tag);
}

interface SubtitleMenuProps extends SubtitleTracks {
  add: () => void;
  /** Only the icon shows. */
  compact?: boolean;
}

export function SubtitleMenu({ tracks, chosen, off, choose, add, compact }: SubtitleMenuProps) {
  const none = tracks.length === 0;
  const items: MenuItem[] = [
    ...tracks.map((track) => ({
      id: track.path,
      label: labelOf(track),
      keys: `.${extOf(track.name)}`,
      radio: true,
      checked: track === chosen,
      run: () => choose(track.path),
    })),
    { separator: true },
    { id: 'off', label: tx('关闭字幕'), radio: true, checked: off, run: () => choose('') },
    { separator: true },
    { id: 'add', label: tx('加一份字幕…'), run: add },
  ];
  return (
    <BarMenu
      title={none ? tx('加字幕（.srt / .vtt）') : tx('字幕')}
      active={chosen !== undefined}
      items={items}
      instead={none ? add : undefined}
    >
      <Captions size={17} aria-hidden />
      {!compact && <span>{chosen ? labelOf(chosen) : none ? tx('字幕') : tx('关')}</span>}
    </BarMenu>
  );
}
