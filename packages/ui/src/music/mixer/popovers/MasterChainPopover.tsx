/*
 * Edits a draft of the master strip's effect chain and hands it to a project tool when the user
 * applies it. The draft is read from the strip's inserts once, changed by the fields through
 * `set`, and turned into tool arguments by `apply`. Until then nothing in the project changes.
 */
import { tx } from '@lumivane/core/i18n';
import { MASTER } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, DialogSelectField } from '../../dialogs/index.ts';
import { canRunMusicTools, runProjectTool } from '../../session/index.ts';
import { closeMixerPopover } from '../../state/index.ts';
import { type MasterChain, masterChainArgs, readMasterChain } from './master-chain.ts';

/**
 * Leaves out the two switches, which `part` draws as checkboxes.
 */
type NumberField = Exclude<keyof MasterChain, 'bassMono' | 'glue'>;

/** The usual effects of a master, set together. */
export function MasterChainPopover({ project, titleId }: { project: ProjectClient; titleId: string }) {
  // The initializer runs at mount only, so later changes to the master strip do not overwrite the
  // draft. Without a master row the chain is read from an empty list.
  const [chain, setChain] = useState(() => readMasterChain(project.mirror.getRow('strips', MASTER)?.inserts ?? []));
  const [busy, setBusy] = useState(false);
  const set = (fields: Partial<MasterChain>) => setChain((now) => ({ ...now, ...fields }));
  // A field that reports no value falls back to its minimum, so an emptied ceiling becomes -24 dB.
  const number = (field: NumberField, label: string, unit: string, [min, max]: [number, number]) => (
    <DialogNumberField
      f={field}
      label={label}
      unit={unit}
      min={min}
      max={max}
      value={chain[field]}
      onChange={(value) => set({ [field]: value ?? min })}
    />
  );
  const part = (field: 'bassMono' | 'glue', label: string) => (
    <label className="mu-mx-part">
      <input type="checkbox" checked={chain[field]} onChange={(event) => set({ [field]: event.target.checked })} />
      {label}
    </label>
  );
  const apply = async () => {
    // Keeps the button disabled while the tool runs, so that a second press cannot start it again.
    setBusy(true);
    const done = await runProjectTool('tessik_mix_tool', masterChainArgs(chain));
    setBusy(false);
    // A run without success leaves the popover open, with the draft still there to try again.
    if (done) closeMixerPopover();
  };
  // Switching a part off only hides its fields; their values stay in the draft and return when it
  // is switched on again.
  return (
    <>
      <h3 id={titleId}>{tx('母带链')}</h3>
      {number('inputGainDb', tx('输入增益'), 'dB', [-24, 24])}
      {part('bassMono', tx('低频单声道'))}
      {chain.bassMono && (
        <>
          {number('bassMonoBelowHz', tx('低于'), 'Hz', [40, 500])}
          <DialogSelectField
            f="bassMonoSlopeDbPerOct"
            label={tx('斜率')}
            value={chain.bassMonoSlopeDbPerOct}
            options={[12, 24].map((slope) => [slope, `${slope} dB/oct`] as const)}
            onChange={(bassMonoSlopeDbPerOct) => set({ bassMonoSlopeDbPerOct })}
          />
        </>
      )}
      {part('glue', tx('黏合压缩'))}
      {chain.glue && (
        <>
          {number('glueThresholdDb', tx('阈值'), 'dB', [-60, 0])}
          {number('glueRatio', tx('压缩比'), ':1', [1, 20])}
          {number('glueAttackMs', tx('起音'), 'ms', [0, 200])}
          {number('glueReleaseMs', tx('释放'), 'ms', [5, 2000])}
        </>
      )}
      {number('ceilingDb', tx('上限'), 'dB', [-24, 0])}
      <div className="mu-mx-actions">
        <button
          type="button"
          className="btn p"
          data-act="apply-master"
          disabled={busy || !canRunMusicTools()}
          onClick={() => void apply()}
        >
          {tx('应用')}
        </button>
      </div>
    </>
  );
}
