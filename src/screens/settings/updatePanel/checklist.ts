export interface ChecklistStep {
  title: string
  instructions: string
  expected: string
  failure?: string
}

export const CHECKLIST_INTRODUCTION =
  'Do every step on a physical Android device with the training build (application id zu.duv.edudoveva.training). Emulators and the web preview do not trigger real downloads. Record pass or fail for each step, with a screenshot and the exported diagnostics report.'

export const CHECKLIST: readonly ChecklistStep[] = [
  {
    title: 'Confirm server has a bundle',
    instructions:
      'In the live status, "Server latest" must show a version, such as 1.0.0-ota.1. When it is blank, the bundle was not published: stop here and tell the release engineer.',
    expected: 'latestKnown.version is not null after one poll',
    failure: 'latestKnown.version stays null after forcing a poll',
  },
  {
    title: 'Confirm starting state',
    instructions:
      '"Active bundle" shows builtin on a fresh install. When it already shows the new version, go to step 7.',
    expected: 'currentBundle.version = builtin (fresh install)',
  },
  {
    title: 'Force a server poll',
    instructions:
      'Tap "Force poll now" and watch the event log for "isChecking → true" and a change of lastResult.',
    expected: 'lastResult = available or no_new within 5s. No crash.',
    failure: 'lastResult = failed, app crashes, or poll takes >15s',
  },
  {
    title: 'Watch the update banner',
    instructions:
      'With a bundle available, the blue "Update available" banner slides in at the top. The updater downloads by itself: the download percent rises to 100 and the banner turns to "Update ready".',
    expected: 'Banner visible, download progress increments, banner → Update ready',
    failure: 'Banner never appears or download stalls at non-100%',
  },
  {
    title: 'Apply the update',
    instructions:
      'Tap "Apply downloaded update" in the settings or "Apply now" in the banner. The log shows "isApplying → true", and the app closes and restarts in about a second.',
    expected: 'App relaunches onto new bundle. Home screen loads cleanly.',
    failure: 'App crashes, freezes, or opens a blank screen',
  },
  {
    title: 'Verify new version is active',
    instructions:
      'In App Settings, Software updates, "Active bundle" shows the new version, and the banner is gone.',
    expected: 'currentBundle.version = 1.0.0-ota.1 (or newer). Banner absent.',
    failure: 'Active bundle still says builtin',
  },
  {
    title: 'DB event verification',
    instructions: 'Copy the device id and give it to the release engineer, who runs the query below.',
    expected: '≥1 get row, ≥1 set row. Zero set_fail or revert rows.',
    failure: 'set_fail or revert rows present — treat as blocker',
  },
  {
    title: 'Kill-and-relaunch test',
    instructions:
      'Force-close the app from the recent-apps screen of Android and open it again. It must open on the new bundle, not fall back to builtin: that proves that the start confirmation reached the updater within its 10 s.',
    expected: 'Active bundle still = new version after cold start',
    failure: 'Active bundle falls back to builtin — a blocker: the start confirmation may not be firing',
  },
  {
    title: 'Offline resilience test',
    instructions:
      'In flight mode tap "Force poll now": the status must show failed with a transport error, and no crash. Back online, the next forced poll must give no_new.',
    expected: 'No crash. Failed → recovered gracefully on reconnect.',
    failure: 'App crashes while offline, or does not recover after reconnect',
  },
  {
    title: 'Run the automated test suite',
    instructions: 'Tap "Run full test suite", wait for all ten tests and review the failures.',
    expected: 'All applicable tests pass (T8 is skipped on native).',
    failure: 'Any test shows ✗ on a physical device',
  },
]

export const CHECKLIST_NOTES = {
  query: "After step 5, run this on the update server's database:",
  rows: 'Expected: at least one "get" row (the poll) and one "set" row (the apply), and no "set_fail" or "revert". A "revert" means that the bundle crashed the app and the updater rolled it back: a blocker.',
  pass: 'PASS: steps 1 to 10 done, the active bundle is the new version and survives a restart, the database shows "set" and no "set_fail" or "revert", and every suite test is green.',
  blocker:
    'BLOCKER: the app crashes on apply, the bundle reverts after a restart, there is a "revert" event in the database, no banner after a clean poll, or any suite test red on a native device.',
}

/** For a colleague to run, so whatever the device calls itself stays within its quotes. */
export const eventsQuery = (deviceId: string | null): string =>
  `SELECT action, bundle_version, created_at
FROM events
WHERE device_id = '${(deviceId ?? '<device-id>').replaceAll("'", "''")}'
  AND created_at > CURRENT_TIMESTAMP - INTERVAL '1' DAY
ORDER BY created_at DESC
LIMIT 20;`
