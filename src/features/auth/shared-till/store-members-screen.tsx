/*
 * Lists the store members that arrive as JSON in the route and sends the picked one on to passcode
 * entry. It fetches nothing itself, so without that parameter it goes back to the store code.
 */
import { Redirect, router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { asRecords, firstText, parseJson } from '#lib/values.ts';
import { Avatar, EmptyState, ListRow, Stack } from '#ui/index.ts';
import { AuthPage, StepHeading } from '../frame/auth-page.tsx';
import { roleInWords } from '../wording.ts';

/**
 * The JSON is untyped, so each field is brought to text: an id of 7 becomes "7", and a missing
 * role becomes an empty string.
 */
const readMembers = (json = '') =>
  asRecords(parseJson(json)).map((member) => ({
    memberId: String(member.id),
    memberName: firstText(member.displayName) ?? '',
    role: firstText(member.role) ?? '',
  }));

export function StoreMembersScreen() {
  const { storeName, members: json } = useRouteParams();
  const goBack = useSafeBackHandler('/(auth)/store-login');
  // A missing list redirects, whereas "[]" is non-empty text, passes, and shows "No members
  // found."
  if (!json) return <Redirect href="/(auth)/store-login" />;
  const members = readMembers(json);
  return (
    <AuthPage onBack={goBack}>
      <StepHeading title="Who are you?">{storeName}</StepHeading>
      {members.length === 0 && <EmptyState icon="people-outline" title="No members found." />}
      <Stack gap="sm">
        {members.map(({ memberId, memberName, role }) => (
          <ListRow
            key={memberId}
            variant="card"
            leading={<Avatar name={memberName} seed={memberId} size={44} />}
            title={memberName}
            subtitle={roleInWords(role)}
            showChevron
            onPress={() =>
              router.push({ pathname: '/(auth)/store-passcode', params: { memberId, memberName, storeName } })
            }
          />
        ))}
      </Stack>
    </AuthPage>
  );
}
