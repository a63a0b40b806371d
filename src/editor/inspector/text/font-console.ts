/*
 * Puts a function on the global object that a developer calls by hand with the name of a family.
 * Each call runs the diagnosis, prints the findings and resolves to the same report, so that it
 * can be explored further in the console. The printing goes from the platform's enumeration over
 * the font files to the live registry, and ends with the verdict.
 */
import type { FontDiagnosticReport } from './font-verdict.ts'

declare global {
  /** For the developer console: tells why the axes of a font family snap instead of interpolating. */
  var __fontDiagnostic: ((family: string) => Promise<FontDiagnosticReport>) | undefined
}

export function installFontDiagnostic(): void {
  globalThis.__fontDiagnostic = async (family) => {
    // Imported on the first call, so that installing the function doesn't load the parser and the
    // rest of the diagnosis.
    const { diagnoseFont } = await import('./font-diagnostic.ts')
    const report = await diagnoseFont(family)
    printReport(report)
    return report
  }
}

function printReport(report: FontDiagnosticReport): void {
  const { query, hasEnumeration, permissionState, totalFamilies, matchingFamilies, records, desktopFiles } = report
  // An empty list joins to an empty string, which is shown as a dash.
  const list = (texts: readonly string[], separator = ', ') => texts.join(separator) || '-'
  console.log('[zel] font diagnostic:', query)
  console.log('[zel] font enumeration available:', hasEnumeration, '| permission:', permissionState)
  console.log('[zel] total families enumerated:', totalFamilies)
  console.log('[zel] families matching query:', matchingFamilies)
  console.log('[zel] records with family EXACTLY equal to query:', report.exactFamilyRecordCount)
  console.table(
    records.map(({ family, style, exactFamilyMatch, blobSize, signature, tableCount, hasFvarTable, ...rest }) => ({
      ...{ family, style, exact: exactFamilyMatch, bytes: blobSize, signature, tables: tableCount, fvar: hasFvarTable },
      ...{ axes: list(rest.parsedAxes), error: rest.error ?? '' },
    })),
  )
  // Null means that there is no bridge. An empty array is truthy, so a host without candidates
  // still gets its counts printed.
  if (desktopFiles) {
    const considered = report.desktopFilesConsidered
    console.log('[zel] installed font files indexed:', considered, '| ranked as candidates:', desktopFiles.length)
    console.table(
      desktopFiles.map(({ path, size, familyNames, continuous, parsedAxes, error }) => ({
        ...{ file: path, bytes: size, nameTableFamilies: list(familyNames, ' / '), continuous },
        ...{ axes: list(parsedAxes), error: error ?? '' },
      })),
    )
  } else console.log('[zel] no font-file bridge: only instanced font data are reachable, and axes will snap')
  console.log('[zel] live registry:', report.runtime)
  console.log('[zel] VERDICT:', report.verdict)
}
