import { asRecords, type JsonRecord } from '#lib/values.ts';
import { deviceKeyOf } from '../devices/admission.ts';

interface RuleCondition {
  method?: string;
  /** May hold `*`. */
  path?: string;
  device_id?: string;
  entity_type?: string;
  entity_id?: string;
  /** The n-th operation of a push, from 1; among those of the type and id, where these are given. */
  nth?: number;
}

interface RuleAction {
  /** What the picked operations are answered with, instead of being saved. */
  result?: JsonRecord;
  conflict?: { server?: JsonRecord; message?: string };
  status?: number;
  body?: unknown;
  type?: string;
  headers?: Record<string, string>;
  drop?: 'before' | 'after';
  delay_ms?: number;
  /** The answer comes in thirty pieces, so far apart. */
  trickle_ms?: number;
  max_bytes?: number;
  /** Laid over the real answer. */
  merge?: JsonRecord;
  truncate?: number;
  /** The line breaks after so many bytes of the answer. */
  cut?: number;
}

export interface NewRule {
  when: RuleCondition;
  /** 1 by default; 0 for until it is removed. */
  times?: number;
  skip?: number;
  do: RuleAction;
}

export interface Rule extends NewRule {
  id: string;
}

export interface Arrival {
  method: string;
  path: string;
  deviceId: string | null;
  body: JsonRecord;
  bytes: number;
}

export const fitsPath = (pattern: string, path: string): boolean =>
  new RegExp(`^${pattern.replace(/[^\w*/]/g, '\\$&').replaceAll('*', '.*')}$`).test(path);

/** The operations of a push that a rule is about: all of them, unless it names some. */
export function pickedOperations({ entity_type, entity_id, nth }: RuleCondition, body: JsonRecord): JsonRecord[] {
  const fitting = asRecords(body.operations)
    .filter((operation) => !entity_type || operation.entity_type === entity_type)
    .filter(
      (operation) =>
        !entity_id || operation.entity_id === entity_id || String(operation.entity_id).endsWith(`:${entity_id}`),
    );
  return nth ? fitting.slice(nth - 1, nth) : fitting;
}

function fits({ when, do: action }: Rule, { method, path, deviceId, body, bytes }: Arrival): boolean {
  if (when.method && when.method.toUpperCase() !== method) return false;
  if (when.path && !fitsPath(when.path, path)) return false;
  if (when.device_id && deviceKeyOf(when.device_id) !== deviceKeyOf(deviceId ?? '')) return false;
  if (action.max_bytes !== undefined && bytes <= action.max_bytes) return false;
  return !(when.entity_type || when.entity_id || when.nth) || pickedOperations(when, body).length > 0;
}

/** The first rule that acts on this request. It is counted, and gone once it has acted often enough. */
export function takeRule(rules: Map<string, Rule>, arrival: Arrival): Rule | undefined {
  for (const rule of rules.values()) {
    if (!fits(rule, arrival)) continue;
    if (rule.skip) {
      rule.skip -= 1;
      continue;
    }
    const times = rule.times ?? 1;
    if (times === 1) rules.delete(rule.id);
    if (times > 1) rule.times = times - 1;
    return rule;
  }
  return undefined;
}
