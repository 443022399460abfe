/*
 * Does the work of the converting process: it tells what a network file is, and gives one piece of
 * sound another voice. A conversion reads the piece with extra sound around it, returns early if
 * it is silent, and otherwise fetches the networks, runs the chain and stores the trimmed result.
 * Inspecting opens a network of its own and closes it, while converting relies on kept ones.
 */
import { basename } from 'node:path';
import { AROUND, type Material, MaterialReader, type Piece, storeSound } from '../material/index.ts';
import { keptNetwork, openNetwork } from '../networks/index.ts';
import { monoOf } from '../signal/index.ts';
import { convertPiece, type VoiceNumbers } from './chain.ts';
import { type VoiceFile, voiceFileOf } from './files.ts';
import { MARGIN } from './margin.ts';
import { VoiceTable } from './table.ts';

/** Below this nothing is heard, and networks would make something up. */
const SILENT = 1e-4;

export interface Converting {
  source: Material;
  piece: Pick<Piece, 'from' | 'to'>;
  voice: string;
  encoder: string;
  table?: string;
  numbers: VoiceNumbers;
  /** Where the result goes. */
  stem: string;
}

/**
 * Holds only the table read last. It is replaced after the new one was read, so a failed reading
 * leaves the old one in place.
 */
let kept: { path: string; table: VoiceTable } | undefined;

async function tableOf(path: string): Promise<VoiceTable> {
  if (kept?.path !== path) kept = { path, table: await VoiceTable.read(path) };
  return kept.table;
}

async function networksOf({ voice: file, encoder: encoderFile, table: tableFile }: Converting) {
  const voice = await keptNetwork(file, 'cpu', 'voice');
  const encoder = await keptNetwork(encoderFile, 'cpu', 'encoder');
  const form = voiceFileOf(voice.inputs, voice.outputs);
  if (form?.kind !== 'voice') throw new Error('This is no voice');
  const table = tableFile === undefined ? undefined : await tableOf(tableFile);
  // The search steps through the table by the length of the vector it is given, so another size
  // would cut across vectors.
  if (table && table.size !== form.features) throw new Error('The table is for other voices');
  return { voice, form, encoder, ...(table && { table }) };
}

/** What networks hear of a piece begins `AROUND` before it: its ends then sound like its middle. */
function heardOf(source: Material, { from, to }: Converting['piece']): Float32Array {
  const around = AROUND * source.sampleRate;
  const length = to - from + 2 * around;
  const channels = [new Float32Array(length), new Float32Array(length)];
  const reader = new MaterialReader(source);
  reader.read(from - around, channels[0], channels[1], 0, length);
  reader.close();
  return monoOf(channels);
}

async function convert(task: Converting): Promise<Material> {
  const { source, piece, numbers, stem } = task;
  const { sampleRate, cents } = source;
  const heard = heardOf(source, piece);
  // The result keeps `MARGIN` at both ends: at 48000 Hz a piece of 144000 samples gives 144000 + 2
  // * 2400 = 148800.
  const first = AROUND * sampleRate - Math.round(MARGIN * sampleRate);
  const partOf = (sound: Float32Array) => sound.slice(first, sound.length - first);
  const own = partOf(heard);
  // Checked before `networksOf`, so a silent piece loads no network. The silence has the same
  // length as a converted piece.
  if (own.every((value) => Math.abs(value) < SILENT)) return storeSound(stem, new Float32Array(own.length), sampleRate);
  const begin = piece.from / sampleRate - AROUND;
  // `cents` has 100 values a second from the start of the source, while `seconds` counts from the
  // start of `heard`; `begin` is the difference.
  const score = cents && ((seconds: number) => cents[Math.round((begin + seconds) * 100)]);
  return storeSound(
    stem,
    partOf(await convertPiece(heard, sampleRate, await networksOf(task), numbers, score)),
    sampleRate,
  );
}

/** What a file is. A broken one may end the process. */
async function inspect({ path }: { path: string }): Promise<VoiceFile | null> {
  // Puts the file's name before the message, since the error leaves this process and would
  // otherwise not say which file was meant.
  const network = await openNetwork(path, 'cpu').catch((error: Error) => {
    error.message = `${basename(path)}: ${error.message}`;
    throw error;
  });
  const found = voiceFileOf(network.inputs, network.outputs);
  await network.close();
  return found ?? null;
}

/** What the engine leaves to the process of the networks. */
export const tasks = { inspect, convert };
export type Tasks = typeof tasks;
