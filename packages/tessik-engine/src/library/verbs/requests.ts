/*
 * Lets agents ask for installations and repairs, and lets the user answer. An agent's call only
 * stores a wish on the shelf and announces it; a job starts when the user confirms that wish or
 * installs a song's missing sounds directly. Confirming and rejecting both take the wish off the
 * shelf, and that shared list is the only link between the two sides.
 */
import { randomUUID } from 'node:crypto';
import type { InstallRequest, PendingRequest } from '@lumivane/core/music';
import { errorOf, Refused } from '../refused.ts';
import { type Args, type Handlers, type Host, textIn, type Verbs } from './host.ts';
import { requestIn } from './install.ts';
import { missingIn } from './song.ts';
import { repair } from './upkeep.ts';

/** Nobody reads more; whoever asks again and again gets no further. */
const MOST_OPEN = 50;
const LONGEST_NOTE = 500;

/**
 * Id, note and time don't count, so the same wish with another note is still the same. The
 * comparison is by text, which works because `propose` builds each request with its keys in one
 * order; instruments listed in another order make a different wish.
 */
const sameWish = (a: PendingRequest, b: PendingRequest) =>
  JSON.stringify([a.request, a.repair]) === JSON.stringify([b.request, b.repair]);

/** What agents may do about installations: ask the user. */
export function proposals(host: Host): Verbs {
  async function propose({ pack, instruments, location }: InstallRequest, args: Args, isRepair = false) {
    // Copies only these three fields. Any `acceptedTerms` an agent sends is dropped here, so
    // agreeing stays with the user. An empty `instruments` list is left out, which makes it equal
    // to a request for the whole pack.
    const request = { pack, ...(instruments?.length && { instruments }), ...(location && { location }) };
    // A repair asks for no terms, so it must not be the way to a new pack.
    if (isRepair && !(await host.jobs.folderOf(pack))) throw new Refused('not_installed', pack);
    const plan = await host.jobs.plan(request);
    if (plan.alreadyInstalled && !isRepair) return { result: 'installed', pack, plans: [plan] };
    const note = typeof args.note === 'string' ? args.note.slice(0, LONGEST_NOTE) : '';
    const wish = { id: randomUUID(), request, ...(isRepair && { repair: true }), note, createdAt: Date.now() };
    // The check and the addition happen in one change of the shelf. Duplicates are looked for
    // before the limit, so repeating an open wish still succeeds when 50 are waiting, while a new
    // one is refused.
    const { requests } = await host.shelf.change(({ requests: open }) => {
      if (open.some((one) => sameWish(one, wish))) return {};
      if (open.length >= MOST_OPEN) throw new Refused('conflict', 'The user has not answered earlier requests yet');
      return { requests: [...open, wish] };
    });
    // Compares by identity: true only if this very wish was added. For a duplicate no event is
    // sent, and the answer holds the earlier request with its own id and note.
    if (requests.includes(wish)) host.tell({ event: 'requestCreated', request: wish });
    return { result: 'requested', request: requests.find((one) => sameWish(one, wish)), plans: [plan] };
  }

  return {
    install: (args) => propose(requestIn(args), args),
    repair: (args) => propose({ pack: textIn(args, 'pack') }, args, true),
    async installMissing(args, _, song) {
      const { requests } = await missingIn(host, song);
      const outcomes = [];
      for (const request of requests) outcomes.push(await propose(request, args));
      return { outcomes };
    },
  };
}

/** The user's answers. */
export function requestVerbs(
  host: Host,
): Pick<Handlers, 'requests' | 'confirmRequest' | 'rejectRequest' | 'installMissing'> {
  // Ids whose confirmation is under way. The wish stays on the shelf until its job exists, so
  // without this a second click could start a second job.
  const confirming = new Set<string>();

  async function take(id: string): Promise<void> {
    await host.shelf.change(({ requests }) => ({ requests: requests.filter((one) => one.id !== id) }));
  }

  return {
    async requests() {
      const { requests } = await host.shelf.read();
      // A request that can't be planned gets null for its plans instead of failing the whole list.
      const planned = requests.map(async (request) => ({
        request,
        plans: await host.jobs.plan(request.request).then(
          (plan) => [plan],
          () => null,
        ),
      }));
      return { requests: await Promise.all(planned) };
    },
    async confirmRequest(args) {
      const id = textIn(args, 'id');
      const found = (await host.shelf.read()).requests.find((one) => one.id === id);
      // No await lies between this check and the `add`, so two calls for one id can't both get
      // through.
      if (!found || confirming.has(id)) throw new Refused('not_found', id);
      confirming.add(id);
      try {
        const { pack } = found.request;
        // The pack comes from the stored request and overrides one in the arguments. Only the
        // accepted terms are taken from the answer, so confirming can't turn the wish into
        // another.
        const { acceptedTerms } = requestIn({ ...args, pack });
        const request = { ...found.request, ...(acceptedTerms && { acceptedTerms }) };
        const job = await (found.repair ? repair(host, pack) : host.jobs.queue(request));
        // Comes after the job was made: if that is refused, for want of accepted terms for
        // instance, the request stays open and can be confirmed again.
        await take(id);
        host.tell({ event: 'requestResolved', id, approved: true, jobs: [job.id] });
        return { jobs: [job] };
      } finally {
        confirming.delete(id);
      }
    },
    // Rejecting an id that is no longer open succeeds too, but sends no event.
    async rejectRequest(args) {
      const id = textIn(args, 'id');
      const isOpen = (await host.shelf.read()).requests.some((one) => one.id === id);
      await take(id);
      if (isOpen) host.tell({ event: 'requestResolved', id, approved: false, jobs: [] });
      return { rejected: true };
    },
    async installMissing(args, _, song) {
      const accepted = args.acceptedTerms;
      // Here `acceptedTerms` is an object from pack id to terms id, since one call may cover
      // several packs. Packs that it doesn't name are queued without terms.
      const termsFor = (pack: string) =>
        typeof accepted === 'object' && accepted !== null && Object.hasOwn(accepted, pack)
          ? { acceptedTerms: String((accepted as Args)[pack]) }
          : {};
      const { requests } = await missingIn(host, song);
      const outcomes = [];
      for (const request of requests) {
        const { pack } = request;
        try {
          outcomes.push({ pack, jobs: [await host.jobs.queue({ ...request, ...termsFor(pack) })], error: null });
        } catch (error) {
          // A refusal is recorded with its pack and the loop goes on to the next. Errors that
          // `errorOf` doesn't turn into a refusal end the call.
          const refusal = errorOf(error, host.lang);
          if (!refusal) throw error;
          outcomes.push({ pack, jobs: [], error: refusal });
        }
      }
      return { outcomes };
    },
  };
}
