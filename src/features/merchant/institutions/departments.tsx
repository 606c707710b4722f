/*
 * Lists the departments or branches of an institution and lets the user add, delete and set them
 * up with delivery days and SMS texts. Cloud rows and rows still being added are joined, then the
 * unsaved edits are laid over them, and both the list and the open sheet draw from that one
 * result. Changes in the sheet go up to the parent through keep() and come back down as edits, so
 * the fields hold no state of their own. Only saving sends them to the service and drops them.
 */
import { useState } from 'react';
import { AddByName } from '#features/shared/add-by-name.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useNextEntry } from '#features/shared/use-next-entry.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { pick } from '#lib/values.ts';
import { formatAssignedDates, getDepartmentLabel } from '#services/customers/institutions.ts';
import {
  type Department,
  type DepartmentEdit,
  type Institution,
  institutionService,
  SMS_SLOTS,
} from '#services/merchant/institutions.ts';
import { departmentsQuery } from '#services/merchant/queries.ts';
import {
  Button,
  Card,
  confirm,
  FilterChip,
  IconButton,
  ListRow,
  LoadState,
  OfflineNotice,
  Row,
  Section,
  Sheet,
  Stack,
  StatusBadge,
  showAlert,
  Text,
  TextArea,
  useAction,
} from '#ui/index.ts';
import styles from './institutions.module.css';
import { reportFailure } from './report-failure.ts';
import { SmsHistory, slotLabel } from './sms-history.tsx';
import { usePendingRows } from './use-pending-rows.ts';

/**
 * The days of a month, 1 to 31, in ascending order; the toggle below relies on that order.
 */
const DAYS = Array.from({ length: 31 }, (_, index) => index + 1);

const datesSentence = (department: Department, unit: string) =>
  formatAssignedDates(department.assigned_dates) ?? `No delivery dates configured for this ${unit}.`;

/** Unsaved edits by department id. The screen keeps them, so that closing a sheet loses nothing. */
export interface UnsavedEdits {
  /**
   * Holds only what was changed, so a department without an entry is shown as loaded.
   */
  edits: Partial<Record<string, DepartmentEdit>>;
  /** Without an edit, nothing is unsaved any more. */
  keep(departmentId: string, edit?: DepartmentEdit): void;
}

export function Departments({ institution, edits, keep }: { institution: Institution } & UnsavedEdits) {
  const institutionId = institution.id;
  // The first form opens titles and labels, the second stands inside sentences.
  const [Unit, unit] = [getDepartmentLabel(institution), getDepartmentLabel(institution, true)];
  const list = useCloudQuery(departmentsQuery, { institutionId });
  const rows = usePendingRows(list);
  // An id and not the department itself, so the sheet gets the newest row with its edits at each
  // render.
  const [openId, setOpenId] = useState<string>();
  // Null while the form is closed.
  const [typed, setTyped] = useState<string | null>(null);
  // entryId goes with the create call. A failed call does not run beginNext, so adding again from
  // the restored form does not start a new entry by itself.
  const [entryId, beginNext] = useNextEntry(list.data, () => setTyped(null));
  // An unedited department keeps its object identity, which the pending test by includes() needs.
  // An edited one is a copy, but a row still being added cannot be opened and so gets no edits
  // here.
  const shown = [...rows.kept, ...rows.added].map((department) => {
    const edit = edits[department.id];
    return edit ? { ...department, ...edit } : department;
  });
  // Undefined once the department is gone from the list, which also takes its sheet away.
  const open = shown.find(({ id }) => id === openId);

  const create = useAction(async () => {
    const name = typed?.trim();
    // A name of blanks only is ignored, and the form stays open.
    if (!name) return;
    // The form closes at once because the placeholder row already shows the name; a failure brings
    // the form back.
    setTyped(null);
    // Has every field that a row reads, so it can be drawn like a loaded department. The temporary
    // id serves as its key and is not the id sent to the service.
    const placeholder = {
      id: `temp-dept-${nowMs()}`,
      name,
      assigned_dates: [],
      sms_slot_1: '',
      sms_slot_2: '',
      sms_slot_3: '',
    };
    await rows
      .add(placeholder, institutionService.createDepartment(institutionId, name, entryId))
      .then(beginNext, (error) => {
        // Restores the text as it was typed, before trimming, so nothing has to be entered again.
        setTyped(typed);
        reportFailure('Failed to create department:', error, `Failed to create ${unit}.`);
      });
  });

  async function remove(department: Department): Promise<void> {
    const { id, name } = department;
    const question = `Are you sure you want to delete the ${unit} "${name}"? This action cannot be undone.`;
    // Nothing is called or hidden until the user confirms.
    if (!(await confirm(`Delete ${Unit}`, question, { confirmText: 'Delete', destructive: true }))) return;
    // The request is already running when it is handed to rows.remove, which is given the id to
    // match it with a row.
    await rows
      .remove(id, institutionService.removeDepartment(institutionId, id, department))
      .catch((error) => reportFailure('Failed to delete department:', error, `Failed to delete ${unit}.`));
  }

  // The order matters: edits are dropped only after the reload, otherwise the fields would fall
  // back to the old values until the new ones arrive. If saving fails, keep() is not reached and
  // the edits stay for another try. Without edits an empty change is sent.
  const save = useAction(async ({ id, name }: Department) => {
    try {
      await institutionService.saveDepartment(institutionId, id, edits[id] ?? {});
      await list.reload();
      keep(id);
      showAlert('Saved', `${Unit} settings saved for ${name}.`);
    } catch (error) {
      reportFailure('Failed to save department settings:', error, `Failed to save ${unit} settings.`);
    }
  });

  // Emptiness is judged by the joined rows and not by the loaded list, so a first department that
  // is still being added shows as a row instead of "None yet."
  return (
    <Section
      title={institution.is_branch ? 'Branches' : 'Departments'}
      action={
        typed === null && (
          <Button
            size="sm"
            variant="secondary"
            icon="add"
            title={`Add ${unit}`}
            needsNetwork
            loading={create.busy}
            onPress={() => {
              beginNext();
              // An empty string opens the form; null would mean closed.
              setTyped('');
            }}
          />
        )
      }
    >
      {typed !== null && (
        <AddByName
          label={`${Unit} name`}
          autoFocus
          title="Add"
          value={typed}
          onChange={setTyped}
          onAdd={() => void create.run()}
        >
          <IconButton icon="close" label="Cancel" onPress={() => setTyped(null)} />
        </AddByName>
      )}
      <LoadState of={list} empty={<Text tone="muted">None yet.</Text>} isEmpty={() => shown.length === 0}>
        {() => (
          <Card padded={false}>
            {shown.map((department) => (
              <DepartmentRow
                key={department.id}
                department={department}
                unit={unit}
                pending={rows.added.includes(department)}
                onOpen={() => setOpenId(department.id)}
                onDelete={() => void remove(department)}
              />
            ))}
          </Card>
        )}
      </LoadState>
      {open && (
        <Sheet
          visible
          title={open.name}
          subtitle={`${Unit} settings`}
          width={560}
          busy={save.busy}
          onClose={() => setOpenId(undefined)}
          footer={
            <Button
              fullWidth
              title="Save settings"
              needsNetwork
              loading={save.busy}
              onPress={() => void save.run(open)}
            />
          }
        >
          <Stack gap="group">
            <OfflineNotice />
            <DepartmentSettings
              department={open}
              unit={unit}
              disabled={save.busy}
              onChange={(change) => {
                const edit = edits[open.id];
                // Records the value each field had before its first edit. If the days are [5] and
                // become [5, 12], loaded holds [5]. On a further change to [5, 12, 20], pick()
                // takes [5, 12] from the edited row, but the earlier loaded is spread last and
                // keeps [5]. The other order would lose the starting value.
                const loaded = { ...pick(open, Object.keys(change)), ...edit?.loaded };
                // The earlier edit is spread first, so a change to one field keeps the unsaved
                // changes to the others.
                keep(open.id, { ...edit, ...change, loaded });
              }}
            />
            <SmsHistory institutionId={institutionId} departmentId={open.id} />
          </Stack>
        </Sheet>
      )}
    </Section>
  );
}

interface OfDepartment {
  department: Department;
  unit: string;
}

/**
 * A pending row is muted and can be neither opened nor deleted, because its id is only the
 * temporary one made by create.
 */
function DepartmentRow({
  department,
  unit,
  pending,
  onOpen,
  onDelete,
}: OfDepartment & { pending: boolean; onOpen(): void; onDelete(): void }) {
  // A message of blanks only counts as empty: "Hi", "  " and "" make one filled slot.
  const filled = SMS_SLOTS.filter((slot) => department[slot].trim()).length;
  return (
    <ListRow
      variant="inset"
      title={department.name}
      subtitle={datesSentence(department, unit)}
      detail={
        <Row gap="xs">
          <StatusBadge icon="calendar-outline" label={counted(department.assigned_dates.length, 'day')} />
          <StatusBadge icon="chatbubble-outline" label={`${filled}/${SMS_SLOTS.length} messages`} />
        </Row>
      }
      trailing={
        <IconButton
          icon="trash-outline"
          variant="danger"
          label={`Delete ${department.name}`}
          needsNetwork
          disabled={pending}
          onPress={onDelete}
        />
      }
      showChevron
      muted={pending}
      onPress={pending ? undefined : onOpen}
    />
  );
}

interface DepartmentSettingsProps extends OfDepartment {
  /** While a save runs: what is typed then would be taken for saved. */
  disabled: boolean;
  /**
   * Receives only the field that changed; the parent merges it with the earlier edits.
   */
  onChange(change: DepartmentEdit): void;
}

function DepartmentSettings({ department, unit, disabled, onChange }: DepartmentSettingsProps) {
  const days = department.assigned_dates;
  // Keeps each day whose selection differs from being the pressed one, which flips that day alone.
  // With [3, 10], pressing 10 gives [3] and pressing 5 gives [3, 5, 10]. Filtering DAYS keeps the
  // result ascending and free of duplicates, in whatever order the days came.
  const toggle = (day: number) =>
    onChange({ assigned_dates: DAYS.filter((each) => days.includes(each) !== (each === day)) });
  // The sentence below the chips is built from the same edited days, so it follows a press before
  // anything is saved. Each text area reports its slot under that slot's own key, which leaves the
  // other messages untouched.
  return (
    <>
      <Section title="Delivery dates">
        <div className={styles.days}>
          {DAYS.map((day) => (
            <FilterChip
              key={day}
              label={String(day)}
              selected={days.includes(day)}
              disabled={disabled}
              onPress={() => toggle(day)}
            />
          ))}
        </div>
        <Text variant="sm" tone="muted">
          {datesSentence(department, unit)}
        </Text>
      </Section>
      <Section title="SMS messages">
        {SMS_SLOTS.map((slot) => (
          <TextArea
            key={slot}
            label={slotLabel(slot)}
            rows={2}
            disabled={disabled}
            value={department[slot]}
            onChange={(text) => onChange({ [slot]: text })}
          />
        ))}
      </Section>
    </>
  );
}
