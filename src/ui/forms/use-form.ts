import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
// Types only: a form without a schema, such as those of the sign-in, does not load the library.
import type { BaseIssue, GenericSchema } from 'valibot';
import { rebase } from '#lib/rebase.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, errorMessage, firstText, isRecord, pick } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { hasOpenLayer } from '../overlays/layers.ts';
import { noteFilledForm, useConfirmLeave } from './confirm-leave.ts';
import { useAction } from './use-action.ts';

/** A sentence for each field that is wrong. Inside a list the key is a path: `lines.0.quantity`. */
export type FieldErrors = Record<string, string | undefined>;

/** Thrown from `onSubmit`, it shows at the fields it names, as a refusal of the cloud does. */
export class FormError extends UserError {
  readonly errors: FieldErrors;

  constructor(errors: FieldErrors) {
    super(firstText(...Object.values(errors)) ?? '');
    this.errors = errors;
  }
}

interface FormOptions<Values, Output> {
  /** Read once. Mount the form when its record has loaded, or call `reset(values)`; `follow` a record that changes. */
  initial: Values;
  schema?: GenericSchema<NoInfer<Values>, Output> | GenericSchema<unknown, Output>;
  /** Gets what the schema made of the values. */
  onSubmit(output: Output): unknown;
  /** Said when a failure has no message of its own. */
  failure?: string;
  /** What was typed outlives the dialog around the form, which then closes without a question. */
  keepsText?: boolean;
  /** Shows a failure that belongs to no field on screen. A notice titled "Error" by default. */
  onError?(message: string): void;
}

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);

function errorsOfIssues(issues: readonly BaseIssue<unknown>[]): FieldErrors {
  const errors: FieldErrors = {};
  for (const { path = [], message } of issues) errors[path.map(({ key }) => key).join('.')] ??= message;
  return errors;
}

/** The cloud names fields as `{field: sentence}`, or with a list of sentences. */
function errorsOfFailure(failure: unknown): FieldErrors {
  const named = Object.entries(asRecord(isRecord(failure) && failure.errors));
  return Object.fromEntries(named.map(([name, said]) => [name, firstText(...[said].flat()) ?? undefined]));
}

/** More than a word or two, which would be missed: two values, or a sentence. */
function isMuch(values: object, saved: object): boolean {
  const before = new Map(Object.entries(saved));
  const changed = Object.entries(values).filter(([name, value]) => !isSame(value, before.get(name)));
  return changed.length > 1 || changed.some(([, value]) => typeof value === 'string' && /\S\s+\S+\s+\S/.test(value));
}

export function useForm<Values extends object, Output = Values>(options: FormOptions<Values, Output>) {
  const { initial, schema, failure = 'Could not save. Please try again.' } = options;
  const id = useId();
  const [values, setValues] = useState(initial);
  const [saved, setSaved] = useState({ values });
  /** What stood in the fields before they were typed over. */
  const [opened, setOpened] = useState(initial);
  const [errors, setErrors] = useState<FieldErrors>({});
  const [refusals, setRefusals] = useState(0);
  // What was typed last, also before it is rendered: a scanner types and submits within one frame.
  const latest = useRef(values);
  const untold = useRef<string>(undefined);
  const isShown = useRef(false);
  const isSending = useRef(false);

  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  function refuse(fieldErrors: FieldErrors, message: string): void {
    untold.current = message;
    setErrors(fieldErrors);
    setRefusals((count) => count + 1);
  }

  const tell = useEffectEvent(() => {
    const message = untold.current;
    if (message === undefined) return;
    untold.current = undefined;
    const first = document.querySelector<HTMLElement>(`[data-form="${id}"] [aria-invalid="true"]`);
    // With no field on screen to carry the error, the submit would fail in silence.
    if (first) {
      first.focus();
      // With what is said below it.
      first.closest('[data-form]')?.scrollIntoView({ block: 'nearest' });
    } else if (options.onError) options.onError(message);
    else showInfo('Error', message);
  });

  const { run, busy } = useAction(async () => {
    // A field that refuses its text reports itself empty, which an optional value would let through.
    const unreadable = document.querySelector<HTMLElement>(`[data-form="${id}"] [data-refused]`);
    if (unreadable) return unreadable.focus();
    const sent = latest.current;
    const checked = schema?.['~run']({ value: sent }, {});
    if (checked?.issues) return refuse(errorsOfIssues(checked.issues), checked.issues[0].message);
    setErrors({});
    isSending.current = true;
    try {
      await options.onSubmit((checked ? checked.value : sent) as Output);
      // Unless `onSubmit` has reset the form.
      setSaved((current) => (current === saved ? { values: sent } : current));
    } catch (error) {
      const message = errorMessage(error, failure);
      if (isShown.current) refuse(errorsOfFailure(error), message);
      // Whoever has gone on to another screen believes it saved.
      else showInfo('Not saved', message === failure ? failure : `${failure} ${message}`);
    } finally {
      isSending.current = false;
    }
  });

  // Not while busy: a field that is disabled meanwhile cannot take the focus.
  useEffect(() => {
    if (refusals > 0 && !busy) tell();
  }, [refusals, busy]);

  /** Changes some values and clears their errors. */
  function set(changes: Partial<Values>): void {
    latest.current = { ...latest.current, ...changes };
    setValues(latest.current);
    setErrors((all) =>
      Object.fromEntries(Object.entries(all).filter(([path]) => !Object.hasOwn(changes, path.replace(/\..*/, '')))),
    );
  }

  /** Starts over, with nothing unsaved. */
  function reset(next = initial): void {
    latest.current = next;
    setValues(next);
    setSaved({ values: next });
    setErrors({});
  }

  /** The record has been changed elsewhere: what was not typed over takes its new values. */
  function follow(record: Values): void {
    const isTyped = (name: string) => !isSame(asRecord(latest.current)[name], asRecord(saved.values)[name]);
    const typed = Object.keys(record).filter(isTyped);
    setOpened((before) => ({ ...record, ...pick(before, typed) }));
    latest.current = rebase(saved.values, latest.current, record);
    setValues(latest.current);
    setSaved({ values: record });
  }

  /** Spread on a field that gets its value some other way, such as one inside a list. */
  const errorAt = (path: string) => ({ error: errors[path], 'data-form': id });

  /** Spread on any field of the kit. */
  const field = <Name extends keyof Values & string>(name: Name) => ({
    ...errorAt(name),
    value: values[name],
    onChange: (value: Values[Name]) => set({ [name]: value } as unknown as Partial<Values>),
  });

  /** For `onSubmit` of a frame, a sheet or a `<form>`, and for a button's `onPress`. */
  function submit(event?: { preventDefault(): void }): void {
    event?.preventDefault();
    void run();
  }

  const dirty = !isSame(values, saved.values);
  // A dialog asks for itself. What is sent may lead on to the next page.
  useConfirmLeave(dirty && !options.keepsText, {
    isMissed() {
      const field = document.querySelector(`[data-form="${id}"]`);
      return !isSending.current && !(field ? field.closest('[role=dialog]') : hasOpenLayer());
    },
  });
  const isFilled = !options.keepsText && isMuch(values, saved.values);
  useEffect(() => (isFilled ? noteFilledForm(id) : undefined), [id, isFilled]);
  return { values, opened, errors, busy, dirty, field, errorAt, set, reset, follow, submit };
}

export type Form<Values extends object> = ReturnType<typeof useForm<Values>>;
