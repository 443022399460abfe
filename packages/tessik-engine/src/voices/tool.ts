/*
 * Provides the tool that shows, sets or removes the other voice of a track. A call first settles
 * which model is meant and loads it, then works out whether the user has agreed to it, then writes
 * the track if something changes, and last reports on the state that results. Consent lives in
 * three places that must be kept in step: the track, the collection, and a set for each open song.
 */
import { REFUSALS, sameValue, type TrackRow } from '@lumivane/core/music';
import Type from 'typebox';
import {
  type Context,
  isAgent,
  issueOf,
  type MakePart,
  oneOf,
  type Remark,
  refusal,
  type Song,
  type Tool,
  toolOf,
} from '../engine/index.ts';
import { describeVoice, placeOfAsset } from '../singer/index.ts';
import type { Voice } from './collection.ts';
import { type Conversion, conversionOf } from './conversion.ts';
import { voicesOf } from './converted.ts';
import { goneVoice, missingEncoder, UNAVAILABLE } from './problems.ts';

const { Optional: optional } = Type;

const STATEMENT = {
  zh: '我可以在这首歌里使用这个声音。',
  en: 'I may use this voice for this song.',
};

const ONLY_CPU = {
  zh: '这里只用处理器换声',
  en: 'Here only the processor changes voices',
};

const ignored = (name: string): Remark => ({
  code: 'voice.param_ignored',
  severity: 'warn',
  message: { zh: `这个音色模型用不上 ${name}`, en: `This voice model makes no use of ${name}` },
});

/**
 * Only values that differ from 0 are remarked on: transpose 12 with a model that takes no pitch
 * gives a remark, transpose 0 none.
 */
function issuesOf({ form }: Voice, encoder: string | undefined, { numbers }: Conversion): Remark[] {
  return [
    ...(encoder ? [] : [missingEncoder(form)]),
    ...(!form.hasPitch && numbers.transpose !== 0 ? [ignored('transpose')] : []),
    ...(!form.hasSeed && numbers.seed !== 0 ? [ignored('seed')] : []),
  ];
}

/**
 * Gives an empty string for an audio track, for a track without a voicebank, and where no terms
 * are found, so the answer can carry it as it is.
 */
async function singerTerms({ options }: Context, { folder }: Song, { kind, vocal }: TrackRow): Promise<string> {
  const { path, packId } = vocal?.voicebank ?? {};
  if (kind !== 'vocal' || !path) return '';
  const place = placeOfAsset(options.libraryRoot, folder, { path, ...(packId && { packId }) });
  return (await describeVoice(place))?.terms ?? '';
}

/**
 * Weak keys let a song go once nothing else holds it, and its agreements with it.
 */
const agreements = new WeakMap<Song, Set<string>>();

/** The voices to which the user has agreed while this song was open: one that is taken back needs no other consent. */
function agreedIn(song: Song): Set<string> {
  const known = agreements.get(song) ?? new Set();
  agreements.set(song, known);
  return known;
}

const conversionTool = (context: Context): Tool =>
  toolOf({
    name: 'tessik_set_voice_conversion',
    category: 'edit',
    description: {
      zh: '让一条人声或音频轨用音色模型的声音来唱。modelRef 是模型的文件夹或文件，null 去掉换声；只给 trackId 就只查看。transpose 是半音，indexRate、protect（到 0.5）和 rmsMix 是份额。用户确认可以用这个声音以后才会换。',
      en: 'Lets a vocal or audio track sing with the voice of a model. modelRef is the model’s folder or file, null takes it away; trackId alone only looks. transpose is in semitones; indexRate, protect (up to 0.5) and rmsMix are shares. Nothing changes before the user has agreed to the use of the voice.',
    },
    pathParams: ['modelRef'],
    fields: {
      trackId: Type.String(),
      modelRef: optional(Type.Union([Type.String({ minLength: 1 }), Type.Null()])),
      transpose: optional(Type.Integer({ minimum: -24, maximum: 24 })),
      indexRate: optional(Type.Number({ minimum: 0, maximum: 1 })),
      protect: optional(Type.Number({ minimum: 0, maximum: 0.5 })),
      rmsMix: optional(Type.Number({ minimum: 0, maximum: 1 })),
      speakerId: optional(Type.Union([Type.Integer({ minimum: 0 }), Type.Null()])),
      seed: optional(Type.Integer({ minimum: 0, maximum: 2 ** 32 - 1 })),
      bypass: optional(Type.Boolean()),
      consent: optional(Type.Boolean()),
      backend: optional(oneOf('auto', 'cpu', 'coreml')),
    },
    async run(song, { trackId, modelRef, consent, backend, ...changes }, { actor, label, signal }) {
      const lang = context.lang();
      const track = song.tables.tracks[trackId];
      if (!track || track.kind === 'instrument')
        throw refusal(REFUSALS.notFound, '没有这条人声轨或音频轨', 'There is no such vocal or audio track');
      // Even `consent: false` is refused to an agent, because the check is for the field and not
      // for its value.
      if (consent !== undefined && isAgent(actor))
        throw refusal(REFUSALS.userOnly, '只有用户能确认', 'Only the user can agree to this');
      const put = (voiceConversion: Record<string, unknown> | null) =>
        song.transact([{ cmd: 'updateTrack', trackId, voiceConversion }], { actor, label });
      const before = conversionOf(track);
      if (modelRef === null) {
        // Removing a voice that isn't there writes nothing to the song.
        if (track.voiceConversion) put(null);
        return { issues: [] };
      }
      // Without `modelRef` the track's own model is meant. Past the next check, `before` is
      // therefore set wherever `modelRef` is undefined, on which the `before!` below rely.
      const model = modelRef ?? before?.model;
      if (model === undefined)
        throw refusal(
          REFUSALS.badRequest,
          '这条轨没有换声：要给出 modelRef',
          'This track has no other voice: give modelRef',
        );

      const voices = voicesOf(context);
      const { collection } = voices;
      // A voice the collection already knows by its hash needs no file to be opened, so an agent
      // can still look at it.
      const known = modelRef === undefined ? collection.known(before!.modelHash) : undefined;
      // An agent may not have files opened that only the song names.
      const mayLook = modelRef !== undefined || !isAgent(actor);
      const voice = known ?? (mayLook ? await collection.load(model, song.folder, signal).catch(failed) : undefined);
      // A named model that can't be loaded fails the call. For the track's own model it only leads
      // to the remark below, unless the call was cancelled, which is thrown on in both cases.
      function failed(error: Error) {
        signal.throwIfAborted();
        if (modelRef !== undefined) throw error;
        return undefined;
      }
      if (voice === 'encoder')
        throw refusal(UNAVAILABLE, '这是内容编码器，不是音色模型', 'This is a content encoder, not a voice model');
      if (!voice) return { issues: [issueOf(goneVoice(model), lang)] };

      const { sha256 } = voice;
      if (modelRef !== undefined) voices.retry(sha256);
      // The user has seen the terms of the voice that the track had.
      const isAsked = modelRef !== undefined || sha256 === before!.modelHash;
      // If the file at the track's path now has another hash, `isAsked` is false, and a consent
      // given without `modelRef` isn't counted for the changed voice.
      if (consent && isAsked) await collection.agree(sha256);
      const agreed = agreedIn(song);
      // The order matters: the stored consent is added first, so that `consent: false` can then
      // take it out again.
      if (before?.consent) agreed.add(before.modelHash);
      if (consent === false) agreed.delete(sha256);
      else if (consent && isAsked) agreed.add(sha256);
      const isChosenAgain = modelRef !== undefined && !isAgent(actor);
      // Having agreed once in this song is not enough. The user must agree now, the track must
      // already hold the consent for this hash, or the user must have picked the model again. An
      // agent that switches back to an agreed voice thus leaves the consent pending.
      const isAgreed = agreed.has(sha256) && (consent || before?.consent?.modelHash === sha256 || isChosenAgain);
      // A track without a conversion starts from the numbers that `conversionOf` gives for a bare
      // model and hash.
      const { numbers, bypass } = before ?? conversionOf({ voiceConversion: { model, modelHash: sha256 } })!;
      // Later entries win, so `changes` overrides the kept numbers and `bypass`. Consent is left
      // out unless it holds for this very hash.
      const next: Record<string, unknown> = {
        model,
        modelHash: sha256,
        ...numbers,
        bypass,
        ...changes,
        ...(isAgreed && { consent: { statement: STATEMENT[lang], modelHash: sha256 } }),
      };
      // `backend` is no change, as it is taken out of `changes` and affects only the report. A
      // call with `trackId` alone never writes, even if `next` differs from the track.
      const isChange = modelRef !== undefined || consent !== undefined || Object.keys(changes).length > 0;
      if (isChange && !sameValue(next, track.voiceConversion)) put(next);

      const now = conversionOf({ voiceConversion: next })!;
      const encoder = collection.encoderFor(voice);
      // A consent that came with the song doesn't suffice: the collection must have the agreement
      // too, or the answer still asks for it.
      const isConfirmed = now.consent && collection.isAgreed(sha256);
      const reasons = backend === 'coreml' ? [ONLY_CPU[lang]] : [];
      const session = { requested: backend ?? 'auto', effective: 'cpu', ...(reasons[0] && { reason: reasons[0] }) };
      return {
        model: {
          name: voice.name,
          voiceOwner: voice.owner,
          license: voice.license,
          hasIndex: voice.table !== undefined,
          f0: voice.form.hasPitch,
          speakers: voice.speakers,
          defaultSpeaker: voice.speakers[0]?.id ?? null,
        },
        backend: {
          requested: backend ?? 'auto',
          effective: 'cpu',
          sessions: ['encoder', 'voice'].map((role) => ({ role, ...session })),
          fallbackReasons: reasons,
          loaded: encoder !== undefined,
        },
        ...(isConfirmed
          ? { consent: 'confirmed' }
          : {
              pendingUserConsent: {
                model,
                modelHash: sha256,
                statement: STATEMENT[lang],
                text: voice.terms,
                voicebankTerms: await singerTerms(context, song, track),
              },
            }),
        issues: issuesOf(voice, encoder, now).map((issue) => issueOf(issue, lang)),
      };
    },
  });

/** Tracks sing here with other voices, by trained models that the user has. */
export const makeVoices: MakePart = (context) => ({
  methods: {},
  tools: [conversionTool(context)],
  shutdown: () => voicesOf(context).stop(),
});
