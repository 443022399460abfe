/*
 * Builds the music part of the shortcut catalogue and lists the keys that play notes. `inScope`
 * makes one builder per scope, and the builders fill the list when the module loads, after which
 * `catalog.ts` appends it to its own entries. Of that file only a type is imported here, so the
 * two don't depend on each other at run time. The conflict search reads the scopes and the note
 * keys.
 */
import { tx } from '@lumivane/core/i18n';
import type { ShortcutEntry } from './catalog.ts';

/** The keys of the on-screen piano, from its lowest note. */
export const NOTE_KEYS: readonly string[] = [..."AWSEDFTGYHUJKOLP;'"];

/**
 * The first call fixes the scope, the second makes an entry: `roll('roll.up', …, 'ArrowUp')` gives
 * the id `music.roll.up` with the same key on all systems. Labels stay functions, so `tx` runs
 * when a label is asked for, not while the module loads.
 */
const inScope =
  (scope?: string) =>
  (id: string, label: () => string, key: string): ShortcutEntry => ({
    id: `music.${id}`,
    group: '音乐',
    label,
    mac: key,
    other: key,
    mode: 'music',
    outsideText: true,
    fromPages: 'none',
    ...(scope && { scope }),
  });

const typing = inScope('typing');
const library = inScope('lib');
const roll = inScope('roll');
const edit = inScope('edit');
const blob = inScope('blob');
const automation = inScope('auto');

/**
 * Two entries here clash only if their scopes are equal, so `ArrowUp` can serve `roll`, `blob` and
 * `auto` at once, and `Space` both `play` and `lib.audition`. General shortcuts clash with those
 * of every scope. Keys in the `typing` scope must also stay out of `NOTE_KEYS`, as X, Z, V and C
 * do.
 */
export const musicShortcuts: readonly ShortcutEntry[] = [
  inScope()('play', () => tx('播放或停止'), 'Space'),
  inScope()('typing', () => tx('音乐打字'), 'Shift+Mod+K'),
  typing('typing.octaveUp', () => tx('音乐打字：升八度'), 'X'),
  typing('typing.octaveDown', () => tx('音乐打字：降八度'), 'Z'),
  typing('typing.velUp', () => tx('音乐打字：力度加大'), 'V'),
  typing('typing.velDown', () => tx('音乐打字：力度减小'), 'C'),

  library('lib.use', () => tx('乐器库：使用'), 'Enter'),
  library('lib.audition', () => tx('乐器库：试听'), 'Space'),
  library('lib.detail', () => tx('乐器库：详情'), 'I'),
  library('lib.install', () => tx('乐器库：安装'), 'Mod+Enter'),

  roll('roll.up', () => tx('上移半音'), 'ArrowUp'),
  roll('roll.down', () => tx('下移半音'), 'ArrowDown'),
  roll('roll.prev', () => tx('选上一个音符'), 'ArrowLeft'),
  roll('roll.next', () => tx('选下一个音符'), 'ArrowRight'),
  roll('roll.nudgeLeft', () => tx('左移一格'), 'Shift+ArrowLeft'),
  roll('roll.nudgeRight', () => tx('右移一格'), 'Shift+ArrowRight'),
  roll('roll.octaveUp', () => tx('上移八度'), 'Shift+ArrowUp'),
  roll('roll.octaveDown', () => tx('下移八度'), 'Shift+ArrowDown'),
  roll('roll.selectAll', () => tx('全选音符'), 'Mod+A'),
  roll('roll.delete', () => tx('删除音符'), 'Backspace'),
  roll('roll.tool', () => tx('换工具'), 'T'),
  roll('roll.quantize', () => tx('量化'), 'Q'),
  roll('roll.pitch', () => tx('音高编辑'), 'P'),
  roll('roll.phonemes', () => tx('音素车道'), 'O'),
  roll('roll.lyric', () => tx('输入歌词'), 'Enter'),

  edit('edit.delete', () => tx('删除片段'), 'Backspace'),
  edit('edit.split', () => tx('在播放线处切开片段'), 'S'),
  edit('edit.merge', () => tx('合并片段'), 'J'),
  edit('edit.repeat', () => tx('重复片段'), 'R'),

  blob('blob.up', () => tx('块升半音'), 'ArrowUp'),
  blob('blob.down', () => tx('块降半音'), 'ArrowDown'),
  blob('blob.fineUp', () => tx('块升 10 音分'), 'Alt+ArrowUp'),
  blob('blob.fineDown', () => tx('块降 10 音分'), 'Alt+ArrowDown'),
  blob('blob.reset', () => tx('还原选中的块'), 'Backspace'),
  blob('blob.selectAll', () => tx('全选块'), 'Mod+A'),

  automation('auto.up', () => tx('自动化点：调高'), 'ArrowUp'),
  automation('auto.down', () => tx('自动化点：调低'), 'ArrowDown'),
  automation('auto.prev', () => tx('自动化点：选上一个'), 'ArrowLeft'),
  automation('auto.next', () => tx('自动化点：选下一个'), 'ArrowRight'),
  automation('auto.nudgeLeft', () => tx('自动化点：左移一格'), 'Shift+ArrowLeft'),
  automation('auto.nudgeRight', () => tx('自动化点：右移一格'), 'Shift+ArrowRight'),
  automation('auto.add', () => tx('自动化点：在播放线处加点'), 'Enter'),
  automation('auto.delete', () => tx('自动化点：删除'), 'Backspace'),
];
