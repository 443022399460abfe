/*
 * Gives the names of the engine's tools in Chinese and English, and derives from that table the
 * type of a known tool name. A caller looks a tool up by its identifier and picks the text for its
 * language; no engine has to be asked. `satisfies` checks that each entry fits `Texts` while `as
 * const` keeps the keys and texts as literals. The import is of a type alone and leaves nothing at
 * run time. Beside the table stands a plain number, the token limit for conversations about a
 * song, which the table doesn't use.
 */
import type { Texts } from './requests.ts';

/** The engine's tools by the names that people read, also where no engine runs. */
export const MUSIC_TOOL_LABELS = {
  tessik_audio_tool: { zh: '处理音频文件', en: 'Process an audio file' },
  tessik_analyze_loop: { zh: '分析循环', en: 'Analyse a loop' },
  tessik_preview_loop: { zh: '试听循环', en: 'Preview a loop' },
  tessik_set_loop_mode: { zh: '放入声音', en: 'Place a sound' },
  tessik_set_references: { zh: '设置参考曲', en: 'Set reference tracks' },
  tessik_compare_reference: { zh: '和参考曲比较', en: 'Compare with a reference' },
  tessik_slice_audio: { zh: '切片', en: 'Slice' },
  tessik_quick_sampler: { zh: '快速采样器', en: 'Quick sampler' },
  tessik_analyze_audio: { zh: '分析音频', en: 'Analyse audio' },
  tessik_place_transitions: { zh: '铺过渡音效', en: 'Place transitions' },
  tessik_list_blobs: { zh: '查看人声的音', en: 'List sung notes' },
  tessik_surgery_vocal: { zh: '修人声', en: 'Edit a recorded voice' },
  tessik_correct_pitch: { zh: '自动修音', en: 'Correct pitch' },
  tessik_join_takes: { zh: '合成一段录音', en: 'Make one recording of takes' },
  tessik_align_harmony: { zh: '和声对齐', en: 'Align a harmony' },
  tessik_pitch_curve: { zh: '看歌声的音高', en: 'Read a voice’s pitch' },
  tessik_bake_pitch: { zh: '写音高点', en: 'Write pitch points' },
  tessik_sculpt_vocal: { zh: '调教人声', en: 'Shape the singing' },
  tessik_insert_breaths: { zh: '写换气', en: 'Write breaths' },
  tessik_set_phonemes: { zh: '定音素', en: 'Set phonemes' },
  tessik_flow_pattern: { zh: '说唱律动', en: 'Rap rhythms' },
  tessik_freeze_track: { zh: '冻结轨道', en: 'Freeze a track' },
  tessik_export_master: { zh: '导出母带', en: 'Export the master' },
  tessik_bounce_and_probe: { zh: '听一遍混音', en: 'Listen to the mix' },
  tessik_export_stems: { zh: '导出分轨', en: 'Export stems' },
  tessik_export_aaf: { zh: '导出 AAF', en: 'Export AAF' },
  tessik_export_sync: { zh: '导出同步文档', en: 'Export for syncing' },
  tessik_set_vocal_level: { zh: '定人声电平', en: 'Set the vocal level' },
  tessik_edit: { zh: '修改工程', en: 'Edit the song' },
  tessik_write_bar_clip: { zh: '写片段', en: 'Write a clip' },
  tessik_set_blueprint: { zh: '歌曲骨架', en: 'Song outline' },
  tessik_shape_expression: { zh: '乐器表情', en: 'Instrument expression' },
  tessik_humanize: { zh: '人性化', en: 'Humanise' },
  tessik_mix_tool: { zh: '母带链', en: 'Master chain' },
  tessik_get_ir_view: { zh: '看工程', en: 'Read the song' },
  tessik_library: { zh: '查资源库', en: 'Ask the sound library' },
  tessik_install_asset: { zh: '安装音源', en: 'Install a sound' },
  tessik_list_assets: { zh: '查看音源', en: 'List sounds' },
  tessik_mount_asset: { zh: '换音源', en: 'Change the sound' },
  tessik_probe_voicebank: { zh: '量歌手的音域', en: 'Measure a singer’s range' },
  tessik_stage: { zh: '制作阶段', en: 'Production stage' },
  tessik_describe: { zh: '工具说明', en: 'How a tool works' },
  tessik_sync_stream: { zh: '实时同步流', en: 'Live sync' },
  tessik_find_loops: { zh: '找循环', en: 'Find loops' },
  tessik_loop_library: { zh: '循环库', en: 'Loop library' },
  tessik_list_sep_models: { zh: '查看分离模型', en: 'List separation models' },
  tessik_separate_audio: { zh: '源分离', en: 'Separate sound' },
  tessik_set_voice_conversion: { zh: '换声线', en: 'Change the voice' },
  tessik_separate_cancel: { zh: '停止分离', en: 'Stop separating' },
} as const satisfies Record<string, Texts>;

/**
 * The union of the table's keys, so a new row widens it and a removed one turns leftover uses of
 * that name into type errors. It reaches no further than code that uses this type: the tool lists
 * in `agent-paths.ts` are plain strings, and a key renamed here, say `tessik_find_loops`, would go
 * on compiling there under its old name. As a type it is gone at run time, so a name that arrives
 * as a string must be looked up in the table before it is treated as one of these.
 */
export type MusicToolName = keyof typeof MUSIC_TOOL_LABELS;

/**
 * The tokens to which a conversation beside a song is held, unless the user says otherwise. Its turns call a dozen tools,
 * and in a window of a million tokens each request would drag all of that along.
 */
export const MUSIC_CTX_CAP = 200_000;
