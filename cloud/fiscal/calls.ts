/*
 * Sets out, as data alone, what the fiscal calls take, answer and refuse. The columns of a fiscal
 * document form the base, which the replies for single documents and the inbox lists build on. The
 * finished table goes to `described` in fiscal-routes.ts together with the handlers, which stand
 * under the same method and path, so a call is renamed in both places.
 */
import { FISCAL_MODES } from '#lib/trade/money/fiscal-mode.ts';
import { columnsOf } from '../contract/rows.ts';
import {
  asOpened,
  type CallShapes,
  cents,
  flag,
  integer,
  maybe,
  note,
  number,
  oneOf,
  orNull,
  record,
  refusal,
  text,
  time,
} from '../contract/words.ts';

/**
 * The handler that saves credentials checks against the same FISCAL_MODES, so a mode added there
 * is both described and accepted.
 */
const MODE = oneOf(...FISCAL_MODES);

/**
 * `fiscalRecord` takes the same two columns out of a row before it is sent, so the two lists have
 * to change together.
 */
const DOCUMENT = columnsOf('fiscal_events', 'version', 'deleted_at');

const fiscalDocument = record('FiscalDocument', DOCUMENT);

/**
 * `mode` and `enabled` are told apart because a mode outlives switching off: an outlet that turns
 * off `live` still reads `live` here, with `enabled` false.
 */
const credentials = record('FiscalCredentials', {
  mode: MODE,
  tin: orNull(text),
  branch: orNull(text),
  has_key: note(flag, 'the key itself is never told'),
  enabled: flag,
});

/**
 * Spreads the bare columns, not the named record, because two fields come on top. Both inbox lists
 * share this shape.
 */
const waiting = [
  {
    ...DOCUMENT,
    needs_you_reason: orNull(oneOf('failed', 'callback_needed', 'reprint_needed', 'stale')),
    channel: note(
      orNull(text),
      'of the sale: till, in_store, field, agent, van, marketplace, online, online_b2c or online_b2b',
    ),
  },
] as const;

/**
 * `satisfies` checks each entry but keeps the exact keys and shapes for whoever uses them.
 */
export const fiscalCalls = {
  'GET /stores/:storeId/fiscal/sales/:saleId': {
    about:
      'The documents of a sale, or of the return that is named, the newest first. Nothing for those without any right.',
    reply: { events: [fiscalDocument] },
  },
  'GET /stores/:storeId/fiscal/credentials': { reply: { credentials: orNull(credentials) } },
  'PUT /stores/:storeId/fiscal/credentials': {
    body: {
      enabled: flag,
      mode: MODE,
      tin: maybe(text),
      branch: maybe(text),
      security_key: note(maybe(text), 'left out, it stays'),
      confirm_disable: note(maybe(flag), 'switches off although documents are open'),
      loaded: asOpened(),
    },
    reply: { credentials: orNull(credentials) },
    refuses: {
      400: 'Sandbox and live need a key, TIN and branch.',
      409: refusal('FISCAL_PENDING_EVENTS: Documents are open, and nobody has confirmed.', {
        pending: note(integer, 'how many'),
      }),
    },
  },
  'POST /stores/:storeId/fiscal/events/:eventId/reprint-done': {
    about:
      'The slip is on paper, which everybody sees by `reprinted_at`. It leaves the list only for those with settings:update.',
    body: { printed_at: maybe(time) },
    reply: { event: fiscalDocument },
  },
  'POST /stores/:storeId/fiscal/events/:eventId/retry': {
    about: 'Sends a document again that is not stamped.',
    reply: { event: fiscalDocument },
  },
  'POST /stores/:storeId/fiscal/events/:eventId/callback': {
    about: 'Asks the authority for the stamp that it owes.',
    reply: { event: fiscalDocument },
  },
  'POST /stores/:storeId/fiscal/credit-notes': {
    isRepeatable: true,
    body: { sale_id: text, amount_cents: cents, reason: maybe(text) },
    reply: { event: fiscalDocument },
    refuses: {
      409: 'VOID_WHOLE_SALE_FORBIDDEN: All credit notes together must stay below the sale. SALE_VOIDED. FISCAL_OFF.',
    },
  },
  'GET /stores/:storeId/fiscal/inbox': {
    query: { sinceHours: note(maybe(number), 'after which a document without a stamp is stale; 4, unless it says so') },
    reply: {
      mode: orNull(MODE),
      enabled: flag,
      needs_you: note(waiting, 'what somebody has to see to'),
      in_flight: waiting,
      tax_picture: note(
        {
          collected_cents: cents,
          refunds_cents: cents,
          credit_notes_cents: cents,
          net_collected_cents: cents,
          stamped_cents: cents,
          unstamped_cents: cents,
        },
        'the tax of all that was sold while the outlet had a fiscal mode',
      ),
    },
  },
} satisfies CallShapes;
