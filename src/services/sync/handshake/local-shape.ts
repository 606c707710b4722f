/*
 * Reads the shape and version of the local database, and compares the shape with the columns this
 * build mirrors and with those the cloud requires. Where something is lacking,
 * `reconcileLocalSchema` is asked to repair it, and the shape is read again to see whether that
 * helped. A file that cannot be read gives null or a default instead of an error, so callers need
 * not catch one.
 */
import { checkLocalCapability, findMissingMirroredEnsures, type LocalCapability } from '#db/capability.ts';
import { withLocalDb } from '#db/connection.ts';
import { computeLocalFingerprint, type LocalFingerprint } from '#db/fingerprint.ts';
import type { LocalSchemaIntrospection } from '#db/introspection.ts';
import { CURRENT_LOCAL_SCHEMA_VERSION, MIRRORED_ENSURES_SHAPE_VERSION } from '#db/schema/shape.ts';
import { getStoredLocalSchemaVersion } from '#db/version-stamp.ts';
import { reconcileLocalSchema } from './reconcile.ts';
import type { HandshakeOptions, HandshakeReply } from './types.ts';

/** Null when the file cannot be read; the handshake goes on without it. */
export function readLocalShape({ includeTables }: HandshakeOptions): Promise<LocalFingerprint | null> {
  return withLocalDb((db) => computeLocalFingerprint(db, { includeTables })).catch((error) => {
    console.warn('[schemaHandshake] failed to compute local fingerprint:', error);
    return null;
  });
}

export async function readLocalSchemaVersion(): Promise<string> {
  const stored = await withLocalDb(getStoredLocalSchemaVersion).catch(() => null);
  // A file that is unreadable or has no version stamp is reported with this build's version.
  return stored?.version || CURRENT_LOCAL_SCHEMA_VERSION;
}

export interface CheckedShape {
  introspection?: LocalSchemaIntrospection;
  localCapability?: LocalCapability;
  /**
   * True only if a repair ran and its check then passed. When both repairs run, the second
   * decides.
   */
  localSchemaRepaired: boolean;
}

/** Compares the file with what this build and the cloud require, and repairs what it can. */
export async function checkAndRepairShape(
  introspection: LocalSchemaIntrospection,
  reply: HandshakeReply,
  options: HandshakeOptions,
): Promise<CheckedShape> {
  let shape = introspection;
  let localSchemaRepaired = false;

  // `isWhole` must be a function that reads `shape` anew, because it is asked before the repair
  // and again after `shape` was replaced.
  async function repairUnless(isWhole: () => boolean, reason: string, force?: boolean) {
    if (isWhole() || !(await reconcileLocalSchema(reason, force))) return;
    // If the file cannot be read after the repair, the old shape stays, and the repair counts as
    // failed.
    shape = (await readLocalShape(options))?.introspection ?? shape;
    localSchemaRepaired = isWhole();
  }

  await repairUnless(() => findMissingMirroredEnsures(shape).length === 0, 'mirrored columns are missing');

  // A shape of another version may name columns that this build has never heard of.
  const required = reply.required_shape_version === MIRRORED_ENSURES_SHAPE_VERSION && reply.required_shape;
  // No `localCapability` in the result means that it was not checked, not that it failed.
  if (!required) return { introspection: shape, localSchemaRepaired };
  const check = () => checkLocalCapability(shape, required);
  // Only this repair can be forced. If the one above has just run, its cooldown of five minutes
  // holds this one back unless `force` is set.
  await repairUnless(() => check().ok, 'local capability failure', options.forceLocalSchemaReconcile);
  // Checked once more, since the repair may have replaced the shape.
  return { introspection: shape, localCapability: check(), localSchemaRepaired };
}
