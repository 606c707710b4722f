import { Ajv2020, type ErrorObject } from 'ajv/dist/2020.js';
import { TrieRouter } from 'hono/router/trie-router';
import { isRecord, parseJson } from '#lib/values.ts';
import { routePath } from '../../cloud/api.ts';
import { exchangedRows } from '../../cloud/contract/rows.ts';
import { type CallShape, REFUSAL, recordSchemas, type Shape, schemaOf, Word } from '../../cloud/contract/words.ts';
import { ROUTES } from '../../cloud/routes.ts';

/** RFC 3339 leaves the fraction open. */
const SENT_FORMATS = { 'date-time': /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/, date: /^\d{4}-\d\d-\d\d$/ };

/** The cloud answers times with milliseconds. */
const FORMATS = { ...SENT_FORMATS, 'date-time': /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/ };

const NOTHING = {};

const router = new TrieRouter<string>();
for (const call of Object.keys(ROUTES)) router.add(...(call.split(' ') as [string, string]), call);

exchangedRows();

/** Finds the records in the one schema that has them, and does without what Ajv can't read. */
const withRecords = (schema: object) =>
  JSON.parse(JSON.stringify(schema), (key, value) => {
    if (key === 'discriminator') return { propertyName: value.propertyName };
    return key === '$ref' ? `records${value}` : value;
  });

/** Refuses members that nobody described. */
const closed = (schema: object) =>
  JSON.parse(JSON.stringify(schema), (_, value) =>
    isRecord(value) && isRecord(value.properties) ? { additionalProperties: false, ...value } : value,
  );

/** What is wrong with a value, by its shape. */
function judge({ mayBeMore = false, coerceTypes = false, formats = FORMATS } = {}) {
  const ajv = new Ajv2020({ strict: false, allErrors: true, discriminator: true, formats, coerceTypes });
  const prepared = (schema: object) => withRecords(mayBeMore ? schema : closed(schema));
  ajv.addSchema(prepared({ components: { schemas: recordSchemas() } }), 'records');
  const validators = new Map<Shape, ReturnType<typeof ajv.compile>>();
  return (shape: Shape, value: unknown): string[] => {
    const fits = validators.get(shape) ?? ajv.compile(prepared(schemaOf(shape)));
    validators.set(shape, fits);
    return fits(value) ? [] : (fits.errors ?? []).map(inWords);
  };
}

export const asDescribed = judge();
const orMore = judge({ mayBeMore: true });
const asSent = judge({ formats: SENT_FORMATS });
/** There every value is a text. */
const inAddress = judge({ coerceTypes: true, formats: SENT_FORMATS });

function inWords({ instancePath, keyword, params, message }: ErrorObject): string {
  if (keyword === 'additionalProperties') return `${instancePath}/${params.additionalProperty} is not described`;
  return `${instancePath || 'it'} ${message}`;
}

const contentTypeOf = ({ headers }: Request | Response): string => headers.get('Content-Type') ?? '';

async function formOf(request: Request): Promise<unknown> {
  return contentTypeOf(request).startsWith('multipart/')
    ? Object.fromEntries(await request.formData())
    : parseJson((await request.text()) || '{}');
}

interface Strictness {
  /** False where a test sends what no client would. */
  holdsRequests?: boolean;
  /** Another cloud may answer more than is described. */
  mayAnswerMore?: boolean;
  /** What stands before the paths of the calls. */
  base?: string;
}

/** Notes where the requests that a cloud accepts, or its answers, are not what the contract says of them. */
export function heldToContract({ holdsRequests = true, mayAnswerMore = false, base }: Strictness = {}) {
  const faults = new Set<string>();
  const note = (what: string, problems: string[]) => {
    for (const problem of problems) faults.add(`${what} ${problem}`);
  };

  /** The answer can be read only once, so it is given back as a new one. */
  async function holdAnswer(what: string, reply: Shape, answer: Response): Promise<Response> {
    const expected = (reply instanceof Word && reply.contentType) || 'application/json';
    const type = contentTypeOf(answer);
    if (expected !== '*/*' && !type.startsWith(expected)) note(what, [`${type || 'nothing'} instead of ${expected}`]);
    if (!type.startsWith('application/json')) return answer;
    const text = await answer.text();
    note(what, (mayAnswerMore || !answer.ok ? orMore : asDescribed)(reply, parseJson(text)));
    return new Response(text, answer);
  }

  async function holdRequest(call: string, shape: CallShape, request: Request): Promise<void> {
    const query = Object.fromEntries(new URL(request.url).searchParams);
    note(`${call} takes in its address:`, inAddress(shape.query ?? NOTHING, query));
    note(`${call} takes:`, asSent(shape.body ?? NOTHING, await formOf(request)));
    if (request.headers.has('Idempotency-Key') && !shape.isRepeatable) note(call, ['is not repeatable']);
  }

  return {
    around:
      <More extends unknown[]>(send: (request: Request, ...more: More) => Promise<Response>) =>
      async (request: Request, ...more: More): Promise<Response> => {
        const path = base === undefined ? routePath(request) : new URL(request.url).pathname.slice(base.length);
        const call = router.match(request.method, path)[0][0]?.[0] ?? '';
        const shape = ROUTES[call]?.shape;
        if (!shape) return send(request, ...more);

        const sent = request.clone();
        const answer = await send(request, ...more);
        const saysNothing = answer.status >= 300 && answer.status < 400;
        if (saysNothing) return answer;
        if (!answer.ok) {
          const refused = shape.refuses?.[answer.status];
          const refusal = typeof refused === 'object' ? refused.shape : REFUSAL;
          return holdAnswer(`${call} refuses with:`, refusal, answer);
        }
        if (holdsRequests) await holdRequest(call, shape, sent);
        return holdAnswer(`${call} answers:`, shape.reply ?? NOTHING, answer);
      },

    /** Fails the test that made such calls. */
    verdict(): void {
      const found = [...faults];
      faults.clear();
      if (found.length > 0) throw new Error(`Not as the contract says:\n${found.slice(0, 20).join('\n')}`);
    },
  };
}
