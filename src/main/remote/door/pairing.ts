/*
 * Pairs a new device with this computer while a pairing code is in force, and answers pings with a
 * proof of who this computer is. A pairing request either sends the code itself or takes two
 * requests: the first swaps shares and opens a round, the second proves knowledge of the code
 * within that round. Both ways meet in `admit`, which uses up the code, saves the device and
 * answers with its credentials. Wrong codes and wrong proofs meet in `refuseCode`, where they
 * count against the source and against the code. Rounds, limits and counts live in memory, per
 * call of `createPairing`.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { hostname } from 'node:os';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  type AgreedKey,
  answerSealer,
  ctEqual,
  exchangeByCode,
  isDeviceId,
  isPageNonce,
  macOf,
  pingMsg,
  sha256Hex,
} from '@lumivane/core/remote';
import { plainName } from '@lumivane/core/text';
import { createBackoff, createLimiter, retryAfterSec } from '../guards/index.ts';
import {
  type CodeKeeper,
  type Device,
  type DeviceKind,
  freeName,
  type PairingCode,
  type SettingsFile,
} from '../settings/index.ts';
import type { LoginDesk } from './login.ts';
import { readBody, sendJson } from './requests.ts';

const PAIR_FAILS_PER_SOURCE = 3;
/**
 * Counted on the code itself across sources: four sources with three wrong answers each make 12,
 * and the code is dropped.
 */
const PAIR_FAILS_GLOBAL = 12;
/** Devices that are about to prove that they know the code. */
const MOST_ROUNDS = 20;

export interface PairingPorts {
  settings: SettingsFile;
  codes: CodeKeeper;
  login: Pick<LoginDesk, 'proofKeyOf'>;
  ipOf(request: IncomingMessage): string;
  addresses(): { lan: string[]; ts: string | null; pub: string | null };
  /** The push relay on which this computer's addresses are announced. */
  rendezvous: string;
  /** The code or its count of tries has changed. */
  changed(): void;
  /**
   * Called once the device is saved, before its answer is sent.
   */
  paired(device: Device): void;
  now(): number;
}

/**
 * A missing or unknown kind counts as a phone and doesn't refuse the pairing.
 */
const kindOf = (kind: unknown): DeviceKind => (kind === 'computer' || kind === 'tablet' ? kind : 'phone');

function nameOf(given: unknown, kind: DeviceKind): string {
  const name = plainName(given);
  if (name) return name;
  if (kind === 'computer') return tx('电脑');
  return kind === 'tablet' ? tx('平板') : tx('手机');
}

/** How the answer travels to callers that have sent the code itself: sealed for their key, or as it is. */
function sealerOf(key: unknown): ((answer: unknown) => unknown) | null {
  // Without a key the answer goes out as it is. A key that can't be used gives null, which the
  // caller has to refuse.
  if (typeof key !== 'string') return (answer) => answer;
  try {
    const seal = answerSealer(key);
    return (answer) => seal(JSON.stringify(answer));
  } catch {
    return null;
  }
}

interface Round {
  /** The code when it began. */
  of: PairingCode;
  key: AgreedKey;
  /**
   * Kept as sent; `admit` turns both into a usable name and kind.
   */
  name: unknown;
  kind: unknown;
}

/** Lets new devices in by their code, and proves this computer to those that know it. */
export function createPairing(ports: PairingPorts) {
  const { settings, codes, login, ipOf, now } = ports;
  const perSource = createLimiter({ max: 8, windowMs: 60_000, now });
  // One allowance for all sources together: two that use up their 8 leave 4 of the 20 in that
  // window.
  const inAll = createLimiter({ max: 20, windowMs: 60_000, keys: 1, now });
  const pings = createLimiter({ max: 60, windowMs: 60_000, now });
  const backoff = createBackoff({ free: 2, baseMs: 1000, now });
  const wrong = new Map<string, number>();
  const rounds = new Map<string, Round>();

  function refuseCode(response: ServerResponse, source: string) {
    const code = codes.get();
    backoff.fail(source);
    wrong.set(source, (wrong.get(source) ?? 0) + 1);
    if (code) code.wrong++;
    if (code && code.wrong >= PAIR_FAILS_GLOBAL) {
      codes.drop();
      wrong.clear();
      ports.changed();
      return sendJson(response, 403, { error: tx('配对码错了太多次，已作废：请在电脑上重新生成') });
    }
    // This count only chooses the text: after one wrong answer 2 tries are left, from the third on
    // it says to come back later. The waiting itself comes from `backoff`.
    const left = PAIR_FAILS_PER_SOURCE - (wrong.get(source) ?? 0);
    const error = left > 0 ? tx('配对码不对（还能试 {v0} 次）', { v0: left }) : tx('配对码不对，请稍后再试');
    sendJson(response, 403, { error });
  }

  async function onPair(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const source = ipOf(request);
    const error = tx('配对请求太频繁，请一分钟后再试');
    // A source that is refused leaves the common allowance to the others.
    if (!perSource.hit(source) || !inAll.hit('all')) return sendJson(response, 429, { error });
    const wait = backoff.wait(source);
    if (wait > 0) return sendJson(response, 429, { error }, { 'retry-after': String(retryAfterSec(wait)) });
    // A body that can't be read and one that isn't JSON both end as null, and so as a 400.
    const asked = await readBody(request)
      .then(JSON.parse)
      .catch(() => null);
    if (!isRecord(asked)) return sendJson(response, 400, { error: tx('请求格式不对') });
    // Read after the body has arrived, because the code may change while that is awaited. Nothing
    // below waits, so `current` stays the code in force until `admit` drops it.
    const current = codes.get();
    const noCode = tx('电脑上还没有配对码，或者已经过期：在电脑「设置 → 手机远程」里点「生成配对码」');
    if (!current) return sendJson(response, 403, { error: noCode, ...('share' in asked && { share: null }) });
    if ('share' in asked) return beginRound(response, current, asked);
    if ('round' in asked) {
      const round = rounds.get(String(asked.round));
      // Removed before the proof is checked, so a round is good for one guess; another try needs a
      // new exchange.
      rounds.delete(String(asked.round));
      // Compares the object, not the digits: a round begun under an earlier code fails here, as
      // does an unknown one, and neither counts as a wrong try.
      if (round?.of !== current) return sendJson(response, 403, { error: noCode });
      if (!ctEqual(String(asked.proof), round.key.proof)) return refuseCode(response, source);
      admit(response, source, round, (answer) => ({ sealed: round.key.seal(JSON.stringify(answer)) }));
      return;
    }
    const seal = sealerOf(asked.key);
    // Checked before the code, so that an unusable key costs neither a try nor the code.
    if (!seal) return sendJson(response, 400, { error: tx('请求格式不对') });
    // Spaces and dashes are dropped: "123-456" is compared as "123456".
    const digits = String(asked.code ?? '').replace(/\D/g, '');
    if (!ctEqual(digits, current.code)) return refuseCode(response, source);
    const device = admit(response, source, { of: current, name: asked.name, kind: asked.kind }, seal);
    if (typeof asked.key !== 'string')
      console.warn(
        tx(
          '[remote] 设备「{name}」用 6 位码配对（没有高熵配对密钥：明文网络上这一步可被嗅探，建议用二维码或 Tailscale / 隧道）',
          {
            name: device.name,
          },
        ),
      );
  }

  /** The device has to prove first that it knows the code, so whoever guesses learns nothing by asking. */
  function beginRound(response: ServerResponse, current: PairingCode, { share, name, kind }: Record<string, unknown>) {
    const exchange = exchangeByCode(current.code, 'host');
    try {
      const round = randomBytes(16).toString('base64url');
      // `agree` runs before the round is stored, so a share on which it throws leaves nothing
      // behind and gets the 400 below.
      rounds.set(round, { of: current, key: exchange.agree(String(share)), name, kind });
      // A Map yields its keys in the order of insertion, so the 21st round pushes out the first.
      for (const oldest of rounds.keys()) if (rounds.size > MOST_ROUNDS) rounds.delete(oldest);
      sendJson(response, 200, { round, share: exchange.share });
    } catch {
      sendJson(response, 400, { error: tx('请求格式不对') });
    }
  }

  function admit(
    response: ServerResponse,
    source: string,
    asked: Pick<Round, 'of' | 'name' | 'kind'>,
    seal: (answer: unknown) => unknown,
  ): Device {
    // Nothing waits from here on, so that one code never lets two devices in.
    codes.drop();
    rounds.clear();
    wrong.clear();
    backoff.ok(source);
    const token = randomBytes(32).toString('base64url');
    const rv = randomBytes(32).toString('base64url');
    const kind = kindOf(asked.kind);
    const config = settings.loadCfg();
    // Only the token's hash is stored, so the token can't be sent again after this answer. `rv` is
    // stored as it is, since the login derives the device's signing key from it. `perm` comes from
    // the code, never from the request.
    const device: Device = {
      id: randomBytes(8).toString('hex'),
      name: freeName(nameOf(asked.name, kind), config.devices),
      hash: sha256Hex(token),
      created: now(),
      lastSeen: now(),
      rv,
      kind,
      perm: asked.of.perm,
    };
    config.devices.push(device);
    settings.saveCfg(config);
    const answer = {
      token,
      device: device.id,
      os: process.platform,
      host: hostname(),
      hostId: config.hostId,
      perm: asked.of.perm,
      rv,
      rendezvous: ports.rendezvous,
      ...ports.addresses(),
    };
    ports.paired(device);
    sendJson(response, 200, seal(answer));
    return device;
  }

  function onPing(request: IncomingMessage, response: ServerResponse, query: URLSearchParams) {
    const about = { app: 'lumivane', host: hostname() };
    const id = query.get('d');
    const nonce = query.get('n');
    // A plain question whether the computer is there is answered without using up the allowance
    // for proofs.
    if (!id || !nonce) return sendJson(response, 200, about);
    if (!pings.hit(ipOf(request))) return sendJson(response, 429, {});
    const { hostId } = settings.loadCfg();
    const t = now();
    // The same answer whether or not there is such a device, so that nobody can find out which ids exist.
    const key = login.proofKeyOf(isDeviceId(id) && isPageNonce(nonce) ? id : `?${id}`);
    sendJson(response, 200, { ...about, hostId, t, proof: macOf(key, pingMsg(nonce, hostId, id, t)) });
  }

  return { onPair, onPing };
}
