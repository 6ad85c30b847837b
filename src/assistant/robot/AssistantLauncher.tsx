export function AssistantLauncher(_props: { variant: 'chrome' | 'hero' }) {
  return null
}
