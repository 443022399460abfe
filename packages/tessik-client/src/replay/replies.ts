/*
 * Finds recorded answers for requests. An exact match of method and parameters comes first; then
 * methods that need no answer get an empty one, changes are refused, and the rest get the nearest
 * recorded reply by rules that depend on the method. Edits go through `transact` instead, which
 * uses up each recorded edit it returns. Failures are thrown, and `unanswered` gathers what the
 * recorded engine offered but the recording lacks.
 */
import { TessikError } from '@lumivane/core/music';
import { type Fixture, type RecordedReply, signature } from './fixture.ts';

type Params = Record<string, unknown>;

const READ_ONLY = 'fixture.read_only';
const UNSUPPORTED = 'fixture.unsupported';

const readOnly = () => new TessikError(READ_ONLY, '夹具模式不可编辑');

/** Requests that would change the song, its files or what lies beside them. */
const CHANGES = new Set([
  'project.transact',
  'project.undo',
  'project.redo',
  'project.save',
  'project.saveCopy',
  'project.importUstx',
  'project.fillPhonemes',
  'record.start',
  'record.stop',
  'record.calibrate',
  'record.recover',
  'midi.step',
  'midi.captureLast',
]);
const isChange = (method: string) => CHANGES.has(method) || method.startsWith('export.');

/** Requests that only prepare something, or make a sound: there is nothing to say to them. */
const SILENT = new Set([
  'audio.stop',
  'audio.setOutputDevice',
  'engine.setLang',
  'midi.key',
  'project.close',
  'transport.audition',
  'transport.previewStrip',
  'transport.setOutputGain',
]);

/** The answers of a recording. Where none fits exactly, the nearest one serves. */
export function createReplies({ replies, engine }: Pick<Fixture, 'replies' | 'engine'>) {
  const unanswered = new Set<string>();
  const byMethod = Map.groupBy(replies, ({ method }) => method);
  const used = new Set<RecordedReply>();
  const specs = byMethod.get('engine.toolSpecs')?.[0]?.result as { categories?: { read?: string[] } } | undefined;
  // Without a recorded tool list this set is empty, and tools without an exact match are refused
  // as changes.
  const readTools = new Set(specs?.categories?.read);

  function nearest(method: string, params: Params): RecordedReply | undefined {
    const recorded = byMethod.get(method) ?? [];
    // The latest reply in which all the named fields equal those asked for.
    const last = (...fields: string[]) =>
      recorded.findLast((reply) => fields.every((field) => reply.params[field] === params[field]));
    switch (method) {
      case 'peaks.track':
      case 'peaks.audioClip':
        return nearestPeaks(recorded, method === 'peaks.track' ? 'track' : 'audioClip', params);
      case 'project.view':
        return recorded.find(({ params: { level } }) => level === params.level);
      case 'project.lintLyrics':
      case 'instrument.noteNames':
        return last('track');
      case 'params.automatable':
        return last('strip');
      case 'lyrics.split':
        // Only an exact match will do, as another reply would hold the split of other input.
        return undefined;
      case 'project.tool':
        return readTools.has(String(params.name)) ? last('name') : undefined;
      case 'agent.stage': {
        const action = actionOf(params);
        return recorded.findLast((reply) => actionOf(reply.params) === action);
      }
      default:
        return recorded.at(-1);
    }
  }

  return {
    unanswered,

    /** Throws where the recording has nothing to say. */
    answer(method: string, params: Params): RecordedReply {
      const wanted = signature(params);
      const exact = byMethod.get(method)?.find((reply) => signature(reply.params) === wanted);
      // Comes before the checks below, so a change that was recorded with these very parameters is
      // still answered.
      if (exact) return exact;
      if (SILENT.has(method)) return { method, params, result: {} };
      if (isChange(method)) throw readOnly();
      const reply = nearest(method, params);
      if (reply) return reply;
      if (method === 'project.tool' && !readTools.has(String(params.name))) throw readOnly();
      if (method === 'agent.stage' && byMethod.has(method)) throw readOnly();
      // A tool is noted by its own name, since the method is the same for all of them.
      if (engine.methods?.includes(method)) unanswered.add(method === 'project.tool' ? String(params.name) : method);
      throw new TessikError(UNSUPPORTED, `录音里没有 ${method} 的回答`);
    },

    /** Each recorded edit happens once, and only to the version that it was made on. */
    transact({ commands = [], actor = null, label = null }: Params, version: number): RecordedReply {
      const wanted = signature([commands, actor, label]);
      const found = byMethod.get('project.transact')?.find((reply) => {
        if (used.has(reply)) return false;
        const { commands: its = [], actor: by = null, label: named = null } = reply.params;
        if (signature([its, by, named]) !== wanted) return false;
        const patch = reply.emits?.find(({ ev }) => ev.ev === 'patch')?.ev;
        // An edit that sent a patch fits only the version the patch was made on. One without a
        // patch fits at any version, but only if its commit is null; a recorded failure without a
        // result doesn't fit.
        if (patch?.ev === 'patch') return patch.baseVersion === version;
        return (reply.result as { commit?: unknown } | undefined)?.commit === null;
      });
      if (!found) throw readOnly();
      // The same edit asked for twice thus needs two recorded replies.
      used.add(found);
      return found;
    },
  };
}

const actionOf = ({ args }: Params) => (args as { action?: string } | undefined)?.action;

function nearestPeaks(recorded: readonly RecordedReply[], source: string, asked: Params): RecordedReply | undefined {
  const { start, end, samplesPerPixel } = asked as Record<string, number>;
  const distance = ({ params }: RecordedReply) => Math.abs((params.samplesPerPixel as number) - samplesPerPixel);
  // Ranges that merely touch don't overlap: a reply for 0 to 100 doesn't serve a request for 100
  // to 200.
  const overlapping = recorded.filter(
    ({ params }) =>
      params[source] === asked[source] && (params.start as number) < end && (params.end as number) > start,
  );
  // An empty list of tiles is an answer too, so `answer` doesn't throw.
  if (overlapping.length === 0) return { method: '', params: {}, result: { tiles: [] } };
  // For 256 samples per pixel, replies at 128 and 512 are 128 and 256 away, so the one at 128
  // wins. On a tie the earlier reply stays.
  return overlapping.reduce((best, reply) => (distance(reply) < distance(best) ? reply : best));
}
