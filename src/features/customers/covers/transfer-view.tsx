/*
 * Lays out the screen on which customers are ticked and then handed to somebody for a while or for
 * good. One assignment object from the hook feeds the checklist, the settings and the summary, so
 * they all work on the same selection. With room for two panes the settings stand beside the
 * checklist; otherwise a footer button opens them in a full sheet.
 */
import type { BookRow } from '#services/customers/books/rows.ts';
import {
  Button,
  DetailPane,
  EmptyState,
  HelperText,
  KIT_MASTER_PANE_WIDTH,
  KIT_WIDE_BREAKPOINT,
  MasterDetailShell,
  Sheet,
  Stack,
  StickyFooter,
  Text,
  useMasterDetailSplit,
} from '#ui/index.ts';
import { type AssignmentMode, assignmentContinueLabel, assignmentViewTexts } from './assignment-labels.ts';
import styles from './covers.module.css';
import { CustomerChecklist } from './customer-checklist.tsx';
import { TransferSettings, TransferSummary } from './transfer-settings.tsx';
import { useAssignment } from './use-assignment.ts';

interface TransferViewProps {
  storeId: string;
  /**
   * Read once, like the customer below, to seed the state in useAssignment. A new value on a
   * mounted view changes nothing.
   */
  initialMode: AssignmentMode;
  /** The customer from whose account the manager came. */
  initialCustomer: BookRow | null;
}

export function TransferView({ storeId, initialMode, initialCustomer }: TransferViewProps) {
  const assignment = useAssignment(storeId, initialMode, initialCustomer);
  // The shell below gets the same breakpoint. If the two differed, the footer button and the sheet
  // could disagree with the panes that are really shown.
  const isSplit = useMasterDetailSplit(KIT_WIDE_BREAKPOINT);
  const count = assignment.selectedIds.size;

  // False in the split layout, where the settings need no button to be reached.
  const next = !isSplit && (
    <StickyFooter>
      <Button
        size="next"
        title={assignmentContinueLabel(count)}
        disabled={count === 0}
        onPress={() => assignment.setSettingsOpen(true)}
      />
    </StickyFooter>
  );
  const settings = (
    <DetailPane
      footer={
        <StickyFooter>
          <div className={styles.settings}>
            <TransferSummary assignment={assignment} />
          </div>
        </StickyFooter>
      }
    >
      <Stack gap="md" className={styles.settings}>
        <Text as="h2" variant="lg" weight="bold">
          Transfer Settings
        </Text>
        <TransferSettings assignment={assignment} />
      </Stack>
    </DetailPane>
  );

  // The open flag outlives a change of width: widening the window hides the sheet, and narrowing
  // it again brings the sheet back if it was not closed before.
  return (
    <>
      <HelperText as="p">{assignmentViewTexts('transfer', isSplit).hint}</HelperText>
      <MasterDetailShell
        resizable={false}
        splitMinWidth={KIT_WIDE_BREAKPOINT}
        masterFixedWidth={KIT_MASTER_PANE_WIDTH}
        master={<CustomerChecklist storeId={storeId} assignment={assignment} footer={next} />}
        hasSelection={count > 0}
        detail={settings}
        emptyDetail={
          <EmptyState
            icon="swap-horizontal-outline"
            title="Cover or transfer"
            description="Select customers on the left, then choose temporary cover or permanent transfer."
          />
        }
      />
      <Sheet
        visible={!isSplit && assignment.isSettingsOpen}
        placement="full"
        title="Transfer Settings"
        busy={assignment.execute.busy}
        onClose={() => assignment.setSettingsOpen(false)}
        footer={<TransferSummary assignment={assignment} />}
      >
        <TransferSettings assignment={assignment} />
      </Sheet>
    </>
  );
}
