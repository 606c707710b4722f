import { usePermission } from '#features/auth/use-permission.ts';
import { router } from '#platform/navigation.ts';
import { canRunOwnVisits } from '#services/auth/permissions/field-grants.ts';
import { fieldActionBeginHref } from '#services/field/field-links.ts';
import { Banner, Button } from '#ui/index.ts';

interface OffVisitNoteProps {
  customerId: string;
  onLeave(): void;
}

/** A Sales Rep has only what they were paid on a visit. Whoever closes the shop looks for anything else in its drawer. */
export function OffVisitNote({ customerId, onLeave }: OffVisitNoteProps) {
  const { can } = usePermission();
  const begin = () => {
    onLeave();
    router.push(fieldActionBeginHref({ customerId, action: 'collect' }));
  };
  return (
    <Banner
      tone="warning"
      title="No visit is open here"
      action={canRunOwnVisits(can) && <Button size="sm" variant="secondary" title="Begin visit" onPress={begin} />}
    >
      Cash that you take now belongs in the shop's drawer, and doesn't count as collected by you.
    </Banner>
  );
}
