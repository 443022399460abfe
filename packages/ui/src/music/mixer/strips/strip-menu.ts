/*
 * Builds the context menu of a strip and the list of meter kinds that can follow it. Items are
 * plain data whose run callbacks commit edits, open popovers or call back into the strip column.
 * The master strip gets a short list of its own; other strips add track or bus entries registered
 * elsewhere, folders if they are tracks, and removal if they are buses. The selection is read when
 * an item runs, not when the menu is built.
 */
import { tx } from '@lumivane/core/i18n';
import { type Command, MASTER, METER_KINDS, type MeterKind, type MixerState } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import type { MenuItem } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { busMenu, trackMenu } from '../../places/index.ts';
import { capability } from '../../session/index.ts';
import { openMixDialog, openMixerPopover, useMixerView } from '../../state/index.ts';
import { type StripInfo, setStripFolder } from '../model/index.ts';

/**
 * Names are functions so that tx runs when a menu is built, not when the module loads. The Record
 * type makes a new MeterKind without a name a compile error.
 */
const METERS: Record<MeterKind, () => string> = {
  sample_peak: () => tx('采样峰值'),
  vu: () => 'VU',
  ppm_din: () => 'PPM DIN',
  ppm_bbc: () => 'PPM BBC',
  ppm_nordic: () => 'PPM Nordic',
  ppm_ebu: () => 'PPM EBU',
  k12: () => 'K-12',
  k14: () => 'K-14',
  k20: () => 'K-20',
  lufs: () => 'LUFS',
};

export const METER_CHOICES: readonly (readonly [kind: MeterKind, name: () => string])[] = METER_KINDS.map((kind) => [
  kind,
  METERS[kind],
]);

const edit = (label: string, ...commands: Command[]) => void commitEdit(commands, label);
/**
 * Eight hex digits of a UUID keep ids short, as in folder-1a2b3c4d. Nothing here checks for a
 * clash with an existing id.
 */
const newId = (kind: string) => `${kind}-${crypto.randomUUID().slice(0, 8)}`;

/** Which kind of meter a strip has, for itself. */
export function meterMenu(stripId: string, mixer: MixerState | undefined, editable: boolean): MenuItem[] {
  const own = mixer?.strips?.[stripId]?.meter;
  // A null kind takes away the strip's own choice, so that it follows the mixer again.
  const set = (kind: MeterKind | null) => edit(tx('电平表'), { cmd: 'mixer', op: { op: 'setMeter', stripId, kind } });
  const item = (id: string, label: string, kind: MeterKind | null) => ({
    id,
    label,
    checked: (own ?? null) === kind,
    radio: true,
    disabled: !editable,
    run: () => set(kind),
  });
  return [
    { heading: tx('电平表') },
    item('none', tx('跟随混音台'), null),
    ...METER_CHOICES.map(([kind, name]) => item(kind, name(), kind)),
  ];
}

function folderItems(trackId: string, mixer: MixerState | undefined, editable: boolean): MenuItem[] {
  const folders = Object.values(mixer?.folders ?? {});
  // Just the first folder holding the track is marked, so at most one entry is checked.
  const member = folders.find(({ members }) => members.includes(trackId));
  return [
    { heading: tx('基础文件夹') },
    ...folders.map(({ id, name }) => ({
      id: `folder-${id}`,
      label: name || id,
      checked: member?.id === id,
      disabled: !editable,
      // Choosing the checked folder again takes the track out of it, as null stands for no folder.
      run: () => void setStripFolder(trackId, member?.id === id ? null : id),
    })),
    {
      id: 'new-folder',
      label: tx('放进新文件夹'),
      disabled: !editable,
      run: () => {
        const selected = useMixerView.getState().sel;
        // The whole selection moves if the clicked track is part of it, without the master strip.
        // With A, B and the master selected, A gives A and B, while an unselected C gives C alone.
        const members = selected.includes(trackId) ? selected.filter((id) => id !== MASTER) : [trackId];
        // Members leave their old folders in the same edit that creates the new one, so no track
        // ends up in two. If A and B move and a folder holds A and D, it is sent again with D
        // alone; a folder losing all its members is sent an empty list.
        const leave = folders
          .filter((folder) => folder.members.some((id) => members.includes(id)))
          .map((folder): Command => {
            const rest = folder.members.filter((id) => !members.includes(id));
            return { cmd: 'mixer', op: { op: 'setFolder', id: folder.id, members: rest } };
          });
        const op = { op: 'setFolder' as const, id: newId('folder'), name: tx('文件夹'), members: [...members] };
        edit(tx('基础文件夹'), ...leave, { cmd: 'mixer', op });
      },
    },
  ];
}

interface StripMenuOptions {
  project: ProjectClient;
  info: StripInfo;
  editable: boolean;
  mixer: MixerState | undefined;
  rename(): void;
  showMeters(): void;
}

/** All that can be done with a strip. */
export function stripMenu({ project, info, editable, mixer, rename, showMeters }: StripMenuOptions): MenuItem[] {
  const { id, style, track } = info;
  const meters = { id: 'meters', label: tx('电平表…'), run: showMeters };
  const stems = { id: 'stems', label: tx('分轨导出…'), run: () => openMixerPopover({ kind: 'stems' }) };
  // Worked out before the master check because both the master strip and strips without a track
  // show these entries.
  const busItems = busMenu.all().flatMap(({ items }) => items(project, id));
  if (id === MASTER) {
    const chain = {
      id: 'master-chain',
      label: tx('母带链…'),
      disabled: !capability('mixTool'),
      run: () => openMixerPopover({ kind: 'master' }),
    };
    return [chain, meters, stems, ...busItems];
  }
  const group = Object.entries(mixer?.groups ?? {}).find(([, { members }]) => members.includes(id));
  return [
    { id: 'rename', label: tx('重命名…'), disabled: !editable, run: rename },
    meters,
    {
      id: 'group',
      label: tx('混音编组…'),
      run() {
        // An existing group opens with its own members. Otherwise the strip comes first and the
        // selection is added even if the strip isn't in it: A with B and C selected gives A, B, C.
        // The Set drops the strip's second mention. The new id is just handed to the popover;
        // nothing is committed here.
        const members = group?.[1].members ?? [...new Set([id, ...useMixerView.getState().sel])];
        openMixerPopover({ kind: 'group', id: group?.[0] ?? newId('group'), members });
      },
    },
    { id: 'delay', label: tx('延后…'), run: () => openMixerPopover({ kind: 'delay', strip: id }) },
    { id: 'loudness', label: tx('相对响度…'), run: () => openMixDialog({ kind: 'vocal', strip: id }) },
    stems,
    ...(track ? trackMenu.all().flatMap(({ items }) => items(project, track)) : busItems),
    ...(style === 'track' ? folderItems(id, mixer, editable) : []),
    ...(style === 'aux' || style === 'folder'
      ? [
          { separator: true as const },
          {
            id: 'remove',
            label: tx('删除总线'),
            danger: true,
            disabled: !editable,
            run: () => edit(tx('删除总线'), { cmd: 'removeBus', stripId: id }),
          },
        ]
      : []),
  ];
}
