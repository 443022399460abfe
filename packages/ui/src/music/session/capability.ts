/*
 * Tells whether the engine can do what a view wants to offer, and if not, why, in words for the
 * user. `NEEDS` gives each capability one method or one tool: the open project is asked about
 * methods, while tools are looked up in the list of the music client's engine. `missingCapability`
 * needs an open project and is the base of `capability` and the hook; `lackOfEngine` works without
 * one.
 */
import { tx } from '@lumivane/core/i18n';
import { musicClient } from './client.ts';
import { currentProject, useMusicSession } from './store.ts';

/** What views ask before they offer something that an engine may lack. */
const NEEDS = {
  recording: { method: 'record.start' },
  typing: { method: 'midi.key' },
  transients: { method: 'project.audioTransients' },
  references: { method: 'transport.referenceAb' },
  spectrum: { method: 'transport.setSpectrum' },
  ustx: { method: 'export.ustx' },
  importUstx: { method: 'project.importUstx' },
  dawproject: { method: 'export.dawproject' },
  stages: { method: 'agent.stage' },
  library: { method: 'library.list' },
  probe: { tool: 'tessik_bounce_and_probe' },
  freeze: { tool: 'tessik_freeze_track' },
  mixTool: { tool: 'tessik_mix_tool' },
  vocalLevel: { tool: 'tessik_set_vocal_level' },
  stems: { tool: 'tessik_export_stems' },
  master: { tool: 'tessik_export_master' },
  humanize: { tool: 'tessik_humanize' },
  expression: { tool: 'tessik_shape_expression' },
  analyze: { tool: 'tessik_analyze_audio' },
  audioTool: { tool: 'tessik_audio_tool' },
  transitions: { tool: 'tessik_place_transitions' },
  blueprint: { tool: 'tessik_set_blueprint' },
  blobs: { tool: 'tessik_list_blobs' },
  correctPitch: { tool: 'tessik_correct_pitch' },
  alignHarmony: { tool: 'tessik_align_harmony' },
  loops: { tool: 'tessik_find_loops' },
  sampler: { tool: 'tessik_quick_sampler' },
  slices: { tool: 'tessik_slice_audio' },
  sync: { tool: 'tessik_export_sync' },
  syncStream: { tool: 'tessik_sync_stream' },
  singing: { tool: 'tessik_sculpt_vocal' },
  pitchCurve: { tool: 'tessik_pitch_curve' },
  breaths: { tool: 'tessik_insert_breaths' },
  phonemes: { tool: 'tessik_set_phonemes' },
  flowPatterns: { tool: 'tessik_flow_pattern' },
  voiceConversion: { tool: 'tessik_set_voice_conversion' },
  separation: { tool: 'tessik_separate_audio' },
  voiceRange: { tool: 'tessik_probe_voicebank' },
  aaf: { tool: 'tessik_export_aaf' },
} as const satisfies Record<string, { method: string } | { tool: string }>;

export type Capability = keyof typeof NEEDS;

/**
 * Functions, so that `tx` runs when a reason is asked for and not at import. Names without an
 * entry get the general sentence from `reason`.
 */
const WHY: Partial<Record<Capability, () => string>> = {
  singing: () => tx('这台电脑上的引擎不会唱歌'),
  pitchCurve: () => tx('这台电脑上的引擎不会唱歌'),
  voiceConversion: () => tx('这台电脑上的引擎不能换声线'),
  separation: () => tx('这台电脑上的引擎不能分离音轨'),
  aaf: () => tx('这台电脑上的引擎不能写 AAF'),
};

/**
 * Undefined while the engine or its tools are not known. `lackOfEngine` counts only a plain false
 * as a lack, but `missingCapability` reports both.
 */
const isOffered = (tool: string): boolean | undefined => musicClient().engine?.tools?.includes(tool);
const reason = (name: Capability): string => WHY[name]?.() ?? tx('这个引擎没有这项功能');

/** Why this engine never can, whatever is open; null while it is not known. For settings, which need no project. */
export function lackOfEngine(name: Capability): string | null {
  const need = NEEDS[name];
  // Capabilities that need a method give null here, since only a project can answer for them.
  return 'tool' in need && isOffered(need.tool) === false ? reason(name) : null;
}

/** Null when the engine can do it; otherwise the reason, as a sentence for the user. */
export function missingCapability(name: Capability): string | null {
  const project = currentProject();
  if (!project) return tx('先打开一个工程');
  const need = NEEDS[name];
  const offered = 'method' in need ? project.supports(need.method) : isOffered(need.tool);
  return offered ? null : reason(name);
}

export const capability = (name: Capability): boolean => missingCapability(name) === null;

/** The same, drawn again when the engine changes. */
export function useMissingCapability(name: Capability): string | null {
  // The selected values are not used; selecting them subscribes the component, so that it asks
  // again when the connection or the project changes.
  useMusicSession((session) => session.conn);
  useMusicSession((session) => session.project);
  return missingCapability(name);
}
