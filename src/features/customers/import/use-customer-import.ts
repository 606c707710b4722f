/*
 * Holds the state of a customer import and the three jobs that move it on: read a file, check its
 * mapped rows, save the chosen ones. Each job needs what the one before it left behind, from file
 * and mapping to validation to batch. They all go through `run`, which turns a failure into
 * `error`, and each sets the next step only after the work that may refuse has succeeded.
 */
import { useRef, useState } from 'react';
import { decodeCsvBytes } from '#lib/csv-reader.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { selectCustomerImportRows } from '#services/customers/import/classify.ts';
import { applyCustomerMapping } from '#services/customers/import/mapped-rows.ts';
import { atOutlet, type ImportProgress, importCustomersBatch } from '#services/customers/import/save.ts';
import { type SniffedCsv, sniffCustomerCsv } from '#services/customers/import/sniff.ts';
import type { CustomerMapping } from '#services/customers/import/targets.ts';
import { type ImportValidation, validateCustomerImportRows } from '#services/customers/import/validate.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useAction } from '#ui/index.ts';

const MAX_FILE_MB = 20;

type Step = 'file' | 'columns' | 'check' | 'import';

async function readCsv(picked: File): Promise<SniffedCsv> {
  // Tested before the bytes are read, so a huge file never gets into memory. The limit is 20 ×
  // 1,048,576 = 20,971,520 bytes, and a file of exactly that size still passes.
  if (picked.size > MAX_FILE_MB * 2 ** 20)
    throw new UserError(`This file is over ${MAX_FILE_MB} MB. Split it into several.`);
  const file = sniffCustomerCsv(decodeCsvBytes(new Uint8Array(await picked.arrayBuffer())));
  if ('error' in file) throw new UserError(file.error);
  if (file.rowCount === 0) throw new UserError('This file has a header but no customers.');
  return file;
}

export function useCustomerImport(storeId: string) {
  const [step, setStep] = useState<Step>('file');
  const [error, setError] = useState<string>();
  const [file, setFile] = useState<SniffedCsv & { name: string }>();
  const [mapping, setMapping] = useState<CustomerMapping>([]);
  const [validation, setValidation] = useState<ImportValidation>();
  const [withReview, setWithReview] = useState(false);
  const [progress, setProgress] = useState<Pick<ImportProgress, 'done' | 'total'>>();
  const [batch, setBatch] = useState<Awaited<ReturnType<typeof importCustomersBatch>>>();
  // A ref, because the running import holds on to the closure of the render that started it and
  // would not see a new state value.
  const isStopped = useRef(false);
  // Derived on each render from the check and the review checkbox, so the count on the button and
  // the rows that are saved are the same. Empty until a check has run.
  const chosen = selectCustomerImportRows(validation?.outcomes ?? [], { includeReviewWithoutConflict: withReview });

  // Clears the last error before the work starts. Because failures are caught here, a job can just
  // throw to stay on its step with a message.
  const { run, busy } = useAction(async (work: () => Promise<void>) => {
    setError(undefined);
    await work().catch((cause) => setError(errorMessage(cause)));
  });

  async function pick(picked: File) {
    // The old file goes first. If the new one can't be read, no file is left and the wizard can't
    // go on with the previous one.
    setFile(undefined);
    const read = await readCsv(picked);
    setFile({ ...read, name: picked.name });
    setMapping(read.suggestedMapping);
    setStep('columns');
  }

  async function check() {
    if (!file) return;
    setValidation(await validateCustomerImportRows(storeId, applyCustomerMapping(file, mapping)));
    setStep('check');
  }

  async function save() {
    // Comes before any state is touched, so a refusal leaves the user on the check with the rows
    // still chosen.
    await assertCanMutateOffline();
    // Without this reset, a run that was stopped earlier would end the next one at once.
    isStopped.current = false;
    // An old batch would hide the progress bar, which shows only while there is none.
    setBatch(undefined);
    setProgress({ done: 0, total: chosen.length });
    setStep('import');
    // Fixed at the start, as `shouldStop` compares the current user with it.
    const actor = { actorUserId: useAuthStore.getState().user?.id };
    // The rows are queued in the name of whoever is signed in, so they end when that changes.
    const shouldStop = () => isStopped.current || useAuthStore.getState().user?.id !== actor.actorUserId;
    setBatch(await importCustomersBatch(atOutlet(storeId, chosen), actor, { shouldStop, onProgress: setProgress }));
  }

  return {
    step,
    error,
    busy,
    file,
    mapping,
    setMapping,
    validation,
    withReview,
    setWithReview,
    progress,
    batch,
    chosenCount: chosen.length,
    goTo(next: Step) {
      setError(undefined);
      setStep(next);
    },
    pick: (picked: File) => run(() => pick(picked)),
    check: () => run(check),
    save: () => run(save),
    // Just raises the flag. The run ends when the importer next asks `shouldStop`, and its batch
    // then shows what was done until then.
    stop() {
      isStopped.current = true;
    },
  };
}
