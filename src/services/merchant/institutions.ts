// Managing the business's buyer institutions. The tills get the changes with their next pull.
import * as v from 'valibot';
import { readNumber } from '#lib/typed-number.ts';
import { pick } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { createOfForm } from '#services/cloud/once-per-form.ts';
import { checked, flag, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';
import { fetchNamedRows, sanitizeAssignedDates } from '#services/customers/institutions.ts';

/**
 * A reply without `id` or `name` fails the check. The other fields may be missing or null: the
 * slug becomes '', the status 'active' and the minimum order 0, so later code cannot tell a
 * missing minimum from one of 0.
 */
const Institution = v.object({
  id: v.string(),
  name: v.string(),
  slug: v.nullish(v.string(), ''),
  status: v.nullish(v.string(), 'active'),
  role: textOrNull,
  is_branch: flag,
  minimum_order_cents: v.nullish(numeric, 0),
  notices: textOrNull,
});
export type Institution = v.InferOutput<typeof Institution>;

/**
 * `assigned_dates` is taken as `unknown`, so an odd value there does not fail the schema's type
 * check; it goes through `sanitizeAssignedDates` instead, as null when it is missing. The text
 * slots turn null into '', the reverse of what `saveDepartment` sends.
 */
const Department = v.object({
  id: v.string(),
  name: v.string(),
  assigned_dates: v.pipe(v.optional(v.unknown(), null), v.transform(sanitizeAssignedDates)),
  sms_slot_1: v.nullish(v.string(), ''),
  sms_slot_2: v.nullish(v.string(), ''),
  sms_slot_3: v.nullish(v.string(), ''),
});
export type Department = v.InferOutput<typeof Department>;

/**
 * `as const` keeps the names as literal types. `DepartmentSettings` picks its fields by them, so a
 * name that is no field of `Department` stops the build.
 */
export const SMS_SLOTS = ['sms_slot_1', 'sms_slot_2', 'sms_slot_3'] as const;

type DepartmentSettings = Partial<Pick<Department, 'assigned_dates' | (typeof SMS_SLOTS)[number]>>;

/** With what stood there before as `loaded`. */
export type DepartmentEdit = DepartmentSettings & { loaded?: DepartmentSettings };

const InstitutionSmsBatch = v.object({
  id: v.string(),
  slot_key: textOrNull,
  created_at: textOrNull,
  hubtel_status: textOrNull,
  content_snapshot: textOrNull,
  requested_count: v.nullish(numeric, 0),
  submitted_count: v.nullish(numeric, 0),
  failed_count: v.nullish(numeric, 0),
});
export type InstitutionSmsBatch = v.InferOutput<typeof InstitutionSmsBatch>;

const InstitutionSmsRecipient = v.object({
  id: v.string(),
  customer_name: textOrNull,
  recipient_phone: textOrNull,
  normalized_phone: textOrNull,
  delivery_state: textOrNull,
  hubtel_status: textOrNull,
  submitted_at: textOrNull,
  status_checked_at: textOrNull,
  delivered_at: textOrNull,
  failed_at: textOrNull,
  error_message: textOrNull,
});
export type InstitutionSmsRecipient = v.InferOutput<typeof InstitutionSmsRecipient>;

/**
 * Only whitespace is replaced, a whole run by one hyphen: ' Legon  Hall ' gives 'legon-hall',
 * while "St. Mary's" gives "st.-mary's". Blank text gives ''.
 */
export const institutionSlug = (typed: string): string => typed.trim().toLowerCase().replace(/\s+/g, '-');

/** Typed in whole cedis; null when it is no such number. */
export function parseMinimumOrderCents(typed: string): number | null {
  // Null is tested for itself, so a typed 0 stays a valid minimum of 0, and 25 gives 2500.
  const cedis = readNumber(typed).value;
  return cedis === null ? null : cedis * 100;
}

export const institutionSignupLink = ({ id, slug }: Institution, storeId: string): string =>
  withQuery(`${BUILD_SETTINGS.storefrontUrl}/signup`, { institution: slug, institution_id: id, store_id: storeId });

const at = (institutionId: string) => apiPath`/institutions/${institutionId}`;
const unitAt = (institutionId: string, departmentId: string) =>
  at(institutionId) + apiPath`/departments/${departmentId}`;
/**
 * `what` goes into the path as it stands, so pass only fixed words, as the three setters below do.
 * The reply is read as a whole `Institution`, so each setter gives back the saved row with its
 * defaults filled in.
 */
const change = (id: string, what: string, body: object) =>
  checked(Institution, apiClient.patch(`${at(id)}/${what}`, body));

export const institutionService = {
  // A null or empty `storeId` gives an empty list without a request.
  list: async (storeId: string | null): Promise<Institution[]> =>
    storeId
      ? checked(listOf(Institution), fetchNamedRows(withQuery('/institutions/me', { store_id: storeId, limit: 500 })))
      : [],

  // The result is handed on as `createOfForm` gives it. It does not pass through `Institution`
  // here, so do not count on the schema's defaults.
  create: (body: { name: string; slug: string; store_id: string }, formId: string) =>
    createOfForm('/institutions', formId, body),
  // Sends the whole loaded institution, where the setters send only the one field they change.
  remove: (id: string, loaded?: Institution) => apiClient.delete(at(id), { loaded }),
  /** `loaded` is the institution as its form was opened. */
  setLabelling: (id: string, is_branch: boolean, loaded?: Institution) =>
    change(id, 'settings', { is_branch, loaded: loaded && pick(loaded, ['is_branch']) }),
  // The amount is in cents, as `parseMinimumOrderCents` gives it. Without `loaded` the `&&` passes
  // undefined on, and `pick` is not called.
  setMinimumOrder: (id: string, minimum_order_cents: number, loaded?: Institution) =>
    change(id, 'minimum-order', { minimum_order_cents, loaded: loaded && pick(loaded, ['minimum_order_cents']) }),
  setNotices: (id: string, notices: string, loaded?: Institution) =>
    change(id, 'notices', { notices, loaded: loaded && pick(loaded, ['notices']) }),

  listDepartments: (id: string) => checked(listOf(Department), fetchNamedRows(`${at(id)}/departments`)),
  createDepartment: (id: string, name: string, formId: string) =>
    createOfForm(`${at(id)}/departments`, formId, { name }),
  removeDepartment: (id: string, departmentId: string, loaded?: Department) =>
    apiClient.delete(unitAt(id, departmentId), { loaded }),

  /** What is left out stays as a colleague may have saved it meanwhile. */
  saveDepartment(
    id: string,
    departmentId: string,
    { assigned_dates, loaded, ...texts }: DepartmentEdit,
  ): Promise<Department> {
    // Blank text clears a slot: { sms_slot_1: ' Hi ', sms_slot_2: ' ' } sends 'Hi' and null, and
    // sms_slot_3 is not mentioned at all. A slot to be left alone must be absent, not present as
    // undefined, because `trim` is called on each entry.
    const slots = Object.entries(texts).map(([slot, text]) => [slot, text.trim() || null]);
    // `loaded` was taken out of `texts` above, so it goes along exactly as it was read, without
    // trimming.
    const body = { assigned_dates, ...Object.fromEntries(slots), loaded };
    return checked(Department, apiClient.patch(`${unitAt(id, departmentId)}/settings`, body));
  },

  async listSmsBatches({ institutionId, departmentId }: { institutionId: string; departmentId: string }) {
    const reply = apiClient.get(`${unitAt(institutionId, departmentId)}/sms-batches`);
    // The rows come wrapped in an object. `looseObject` accepts other keys beside `batches`, and
    // only the checked list is returned.
    return (await checked(v.looseObject({ batches: listOf(InstitutionSmsBatch) }), reply)).batches;
  },

  async listSmsRecipients({ institutionId, batchId }: { institutionId: string; batchId: string }) {
    const reply = apiClient.get(at(institutionId) + apiPath`/sms-batches/${batchId}/recipients`);
    return (await checked(v.looseObject({ recipients: listOf(InstitutionSmsRecipient) }), reply)).recipients;
  },
};
