/*
 * Lets a user choose which warehouses and suppliers belong to an outlet. Both sections follow one
 * pattern: the choices come from the draft's loaded data, the chosen ids sit in its lists, and a
 * press hands a changed id list to setLists. The load gate stands outermost, and inside it a
 * read-only wrapper covers the choices.
 */
import { toggled } from '#lib/values.ts';
import { Card, Grid, ListRow, Row, StatusBadge, Text } from '#ui/index.ts';
import { Hint, IfLoaded, ReadOnly, SettingsCard, SetupLink, type Sources } from '../pieces.tsx';
import type { OutletDraft } from '../use-outlet-draft.ts';

interface AssignmentProps {
  draft: OutletDraft;
  sources: Sources;
  /**
   * When false, the choices stay visible inside a disabled fieldset, which in HTML disables the
   * form controls within it.
   */
  canUpdate: boolean;
}

/**
 * Two sources are needed here: warehouses supplies the cards, and assignments tells which of them
 * are on. If either fails the whole grid gives way to the retry, since a press would otherwise
 * toggle against a list nobody has seen.
 */
export function WarehousesSection({ draft: { loaded, lists, setLists }, sources, canUpdate }: AssignmentProps) {
  return (
    <SettingsCard
      title="Fulfillment Warehouses"
      hint={
        <>
          Tap to assign or unassign warehouses for this outlet. Create or edit warehouses in <SetupLink />.
        </>
      }
    >
      <IfLoaded sources={sources} needs={['warehouses', 'assignments']}>
        {loaded.warehouses.length === 0 && (
          <Hint>
            No warehouses yet. Create one in <SetupLink />, then assign it here.
          </Hint>
        )}
        <ReadOnly when={!canUpdate}>
          <Grid gap="md" min={260}>
            {loaded.warehouses.map(({ id, name, role, location, detail }) => {
              // Read from the draft's list and not from the warehouse record, so the card follows
              // a press before anything is saved.
              const isOn = lists.warehouseIds.includes(id);
              // The role affects only the wording of an assigned card. A primary warehouse that is
              // switched off reads Unassigned like the others.
              const assigned = role === 'primary' ? 'Primary' : 'Assigned';
              // The press passes warehouseIds alone, so it relies on setLists to leave the draft's
              // other lists as they are.
              return (
                <Card
                  key={id}
                  selected={isOn}
                  onPress={() => setLists({ warehouseIds: toggled(lists.warehouseIds, id) })}
                >
                  <Row justify="space-between">
                    <Text weight="semiBold">{name}</Text>
                    <StatusBadge label={isOn ? assigned : 'Unassigned'} tone={isOn ? 'success' : 'neutral'} />
                  </Row>
                  <Text variant="sm" tone="muted">{`${location} • ${detail}`}</Text>
                </Card>
              );
            })}
          </Grid>
        </ReadOnly>
      </IfLoaded>
    </SettingsCard>
  );
}

/**
 * The counterpart of WarehousesSection, working on supplierIds. The two share the assignments
 * source, so a failure there puts both behind the retry banner.
 */
export function SuppliersSection({ draft: { loaded, lists, setLists }, sources, canUpdate }: AssignmentProps) {
  return (
    <SettingsCard
      title="Authorized Vendors"
      hint={
        <>
          Tap a row to assign or unassign this outlet. Create or edit suppliers in <SetupLink />.
        </>
      }
    >
      <IfLoaded sources={sources} needs={['suppliers', 'assignments']}>
        {loaded.suppliers.length === 0 && (
          <Hint>
            No suppliers yet. Create one in <SetupLink />, then assign it here.
          </Hint>
        )}
        <ReadOnly when={!canUpdate}>
          <div>
            {loaded.suppliers.map(({ id, name, contact }) => {
              const isOn = lists.supplierIds.includes(id);
              // Subtitle and badge both follow isOn, so they cannot disagree. An assigned supplier
              // with a null contact reads "No contact • Tap to unassign" beside the badge
              // "Assigned".
              return (
                <ListRow
                  key={id}
                  title={name}
                  subtitle={`${contact ?? 'No contact'} • Tap to ${isOn ? 'unassign' : 'assign'}`}
                  trailing={
                    <StatusBadge label={isOn ? 'Assigned' : 'Unassigned'} tone={isOn ? 'success' : 'neutral'} />
                  }
                  onPress={() => setLists({ supplierIds: toggled(lists.supplierIds, id) })}
                />
              );
            })}
          </div>
        </ReadOnly>
      </IfLoaded>
    </SettingsCard>
  );
}
