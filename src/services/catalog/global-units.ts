import * as v from 'valibot';
import { insertRow, upsertRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { isFlagOn } from '#lib/values.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, listOf, textOrNull } from '../cloud/reply.ts';
import { enqueue } from '../outbox/enqueue.ts';

const GlobalUnit = v.looseObject({
  id: v.string(),
  name: v.string(),
  abbreviation: textOrNull,
  type: textOrNull,
  is_active: v.pipe(v.nullish(v.unknown(), true), v.transform(isFlagOn)),
});

export type GlobalUnit = v.InferOutput<typeof GlobalUnit>;

interface UnitFields {
  name: string;
  abbreviation?: string | null;
  type?: string;
  conversion_factor?: number;
  is_active?: boolean;
}

const UNCACHED = { 'Cache-Control': 'no-cache, no-store, max-age=0', Pragma: 'no-cache' };

export const getGlobalUnits = (signal?: AbortSignal): Promise<GlobalUnit[]> =>
  checked(listOf(GlobalUnit), apiClient.get(withQuery('/global-units', { cb: nowMs() }), UNCACHED, { signal }));

/** Stored at once: until the next pull, a pack in this unit would have no name and could not be sold. */
async function keep(unit: GlobalUnit): Promise<GlobalUnit> {
  const row = { ...enteredRow('global_units', unit), id: unit.id };
  await attempt('[warehouseService] Could not store the unit:', () =>
    withDbTransaction((db) => upsertRow('global_units', row, db), { reason: 'unit-save' }),
  );
  return unit;
}

/** A form sends its own `id`: what is corrected after a lost answer is then the same unit. */
export async function createGlobalUnit(unit: UnitFields & { id?: string }): Promise<GlobalUnit> {
  const Created = v.looseObject({ ...GlobalUnit.entries, name: v.nullish(v.string(), unit.name) });
  return keep(await checked(Created, apiClient.post('/global-units', unit)));
}

export const updateGlobalUnit = async (id: string, changes: Partial<UnitFields>): Promise<GlobalUnit> =>
  keep(await checked(GlobalUnit, apiClient.patch(apiPath`/global-units/${id}`, changes)));

/** For when the cloud cannot be asked: the unit goes up with the next sync. */
export function createUnitOnDevice(fields: Omit<UnitFields, 'is_active'>, db?: LocalDb): Promise<string> {
  const now = nowIso();
  const unit = { id: newSyncUuid(), ...fields, created_at: now, updated_at: now };
  return withDbTransaction(
    async (db) => {
      await insertRow('global_units', unit, db);
      await enqueue(
        { entityType: 'global_units', entityId: unit.id, operation: 'create', payload: { ...unit, is_active: true } },
        db,
      );
      return unit.id;
    },
    { db, reason: 'unit-create' },
  );
}
