import { beforeEach, describe, expect, it } from 'vitest'
import { createComposition, createProject } from '../../../document/layers/layer-factory.ts'
import { editorStore } from '../editor-store.ts'
import { actions, openTestComp, testLayer } from '../testing/test-store.ts'

const state = () => editorStore.getState()

beforeEach(() => {
  openTestComp([testLayer('text', 'title'), testLayer('shape', 'box'), testLayer('solid', 'locked', { locked: true })])
})

describe('opening a project', () => {
  it('starts at its beginning, with its own work areas, and undo leads back', () => {
    const before = state().project
    actions.renameLayer('box', 'Renamed')
    const project = createProject()
    const compId = project.activeCompId
    project.uiState = { workAreas: { [compId]: { start: -5, end: 99 }, gone: { start: 0, end: 1 } } }
    actions.setTime(3)
    actions.selectLayers(['box'])
    actions.startPropPick('box', 'transform.opacity', 'link')
    actions.setProject(project)
    expect(state()).toMatchObject({
      currentTime: 0,
      propPickTarget: null,
      selectedLayerIds: [],
      openCompIds: [compId],
      previewResolution: 0.25,
      workAreas: { [compId]: { start: 0, end: 10 } },
    })
    expect(state().project.uiState).toBe(project.uiState)
    actions.undo()
    expect(state().project).toBe(before)
  })

  it('is not changed by guides', () => {
    const { docVersion, project } = state()
    actions.addGuide('comp', 'x', 120)
    expect(state().guides['comp']).toMatchObject([{ axis: 'x', pos: 120 }])
    expect([state().docVersion, state().project]).toEqual([docVersion, project])
  })

  it('a new one can be undone', () => {
    const before = state().project
    actions.newProject()
    expect(state().project.compositions[0]?.layers).toEqual([])
    actions.undo()
    expect(state().project).toBe(before)
  })
})

describe('undo', () => {
  it('leaves folders of the project panel as they are, and takes back other panels', () => {
    actions.setPanelExpansion('layer:box', false)
    actions.renameLayer('box', 'Renamed')
    actions.setPanelExpansion('project-folder:a', true)
    actions.setPanelExpansion('layer:box', true)
    actions.undo()
    expect(state().project.uiState?.panelExpansion).toEqual({ 'project-folder:a': true, 'layer:box': false })
  })

  it('drops what is gone from the selection and ends the editing of a text that is gone', () => {
    const extra = { ...createComposition(), id: 'extra' }
    actions.addComposition(extra)
    actions.openComp('extra')
    actions.undo()
    expect(state()).toMatchObject({ openCompIds: ['comp'], project: { activeCompId: 'comp' } })
    actions.enterTextEdit('title')
    actions.selectLayers(['box'])
    expect(state().textEditLayerId).toBeNull()
  })

  it('brings back work areas', () => {
    actions.setWorkArea('comp', { start: 2, end: 4 })
    actions.setWorkAreaEnd('comp', 0)
    expect(state().workAreas['comp']).toEqual({ start: 0, end: 0.04 })
    actions.undo()
    expect(state().workAreas['comp']).toEqual({ start: 2, end: 4 })
    expect(state().project.uiState?.workAreas).toEqual({ comp: { start: 2, end: 4 } })
    actions.undo()
    expect(state().workAreas).toEqual({})
  })
})

it('a composition that becomes shorter than its work area cuts it, or has none when nothing of it is left', () => {
  const shorten = (duration: number) => actions.updateCompById('comp', (comp) => void (comp.duration = duration))
  actions.setWorkArea('comp', { start: 2, end: 4 })
  shorten(3)
  expect(state().workAreas['comp']).toEqual({ start: 2, end: 3 })
  expect(state().project.uiState?.workAreas).toEqual({ comp: { start: 2, end: 3 } })
  shorten(2)
  expect(state().workAreas).toEqual({})
  actions.undo()
  actions.undo()
  expect(state().workAreas['comp']).toEqual({ start: 2, end: 4 })
})

describe('the playhead', () => {
  it('stays within the composition and the work area', () => {
    actions.setTime(100)
    expect(state().currentTime).toBeCloseTo(9.96)
    actions.setWorkArea('comp', { start: 2, end: 6 })
    for (const [time, start] of [
      [8, 2],
      [6, 2],
      [5.9, 5.9],
    ]) {
      actions.setTime(time!)
      actions.setPlaying(true)
      expect(state().currentTime).toBe(start)
    }
  })

  it('has a place in each composition, whose tabs close to the last opened', () => {
    for (const id of ['b', 'c']) actions.addComposition({ ...createComposition({ fps: 24 }), id })
    actions.setTime(3)
    actions.openComp('b', 1.234)
    actions.openComp('c')
    const { docVersion } = state()
    actions.closeComp('c')
    expect(state()).toMatchObject({ docVersion, currentTime: 1.25, project: { activeCompId: 'b' } })
    actions.closeComp('b')
    actions.closeComp('comp')
    expect(state()).toMatchObject({ openCompIds: ['comp'], currentTime: 3 })
  })

  it('is back in its place when undo or redo shows another composition', () => {
    actions.setTime(3)
    const compId = actions.createComp()
    actions.setTime(1)
    actions.undo()
    expect(state()).toMatchObject({ currentTime: 3, project: { activeCompId: 'comp' } })
    actions.redo()
    expect(state()).toMatchObject({ currentTime: 1, project: { activeCompId: compId } })
    actions.deleteComp(compId)
    actions.undo()
    expect(state()).toMatchObject({ currentTime: 1, project: { activeCompId: compId } })
  })
})

describe('selections', () => {
  it('take no locked layers and lose what belongs to others', () => {
    actions.selectLayers(['box', 'locked'])
    actions.selectKeyframes([{ layerId: 'box', path: 'transform.opacity', kfId: 'k' }])
    actions.selectEffects(['fx'])
    actions.selectLayers(['title'], 'toggle')
    expect(state()).toMatchObject({ selectedLayerIds: ['box', 'title'], selectedEffectIds: [] })
    expect(state().selectedKeyframes).toHaveLength(1)
    actions.selectLayers(['box'], true)
    expect(state()).toMatchObject({ selectedLayerIds: ['title'], selectedKeyframes: [] })
  })

  it('of keyframes take their layers along', () => {
    const ref = (layerId: string) => ({ layerId, path: 'transform.opacity', kfId: 'k' })
    actions.selectKeyframes([ref('box')], false, true)
    actions.selectKeyframes([ref('title')], false, true)
    expect(state().selectedLayerIds).toEqual(['title'])
    actions.selectKeyframes([ref('box')], true)
    actions.selectKeyframes([ref('title')], true)
    expect(state()).toMatchObject({ selectedKeyframes: [ref('box')], selectedLayerIds: ['title', 'box'] })
    const before = state()
    actions.selectLayers(['title', 'box'])
    expect(state()).toBe(before)
  })

  it('move the open paint editor to the same paint of the next layer', () => {
    actions.selectLayers(['box'])
    actions.openColorEditor('box', 'stroke')
    actions.selectLayers(['title'])
    expect(state().colorEditor).toEqual({ layerId: 'title', prop: 'textStroke' })
    actions.selectLayers([])
    expect(state().colorEditor).toBeNull()
  })

  it('give the tool back when the mask being drawn belongs to a layer that is locked', () => {
    actions.setActiveTool('shape')
    actions.enterMaskEditMode('box', 'effects.fx.path')
    expect(state()).toMatchObject({ activeTool: 'pen', selectedEffectIds: ['fx'] })
    actions.selectLayers(['title'])
    expect(state()).toMatchObject({ activeTool: 'shape', penTarget: null, maskEditPrevTool: null })
  })

  it.each([
    ['undone', () => actions.undo()],
    ['removed', () => actions.removeEffect('box', state().selectedEffectIds[0] ?? '')],
    ['deleted with its layer', () => actions.removeLayers(['box'])],
    ['left for another composition', () => void actions.createComp()],
  ])('give the tool back when the mask being drawn is %s', (_, lose) => {
    actions.setActiveTool('shape')
    actions.addMaskAndDraw('box')
    expect(state()).toMatchObject({ activeTool: 'pen', penDrawing: true })
    lose()
    expect(state()).toMatchObject({ activeTool: 'shape', penTarget: null, penDrawing: false })
  })
})

it('shows a layer with the rows that were asked for, and hides it when asked again', () => {
  actions.revealProperties(['box', 'title'], ['transform.scale'])
  expect(state()).toMatchObject({
    expandedLayerIds: ['box', 'title'],
    revealFilters: { box: ['transform.scale'], title: ['transform.scale'] },
  })
  actions.revealAnimated(['box'])
  expect(state().revealFilters).toEqual({ title: ['transform.scale'] })
  actions.revealProperties(['title'], ['transform.scale'])
  expect(state().expandedLayerIds).toEqual(['box'])
})

it('turns the spiral only to what suits the composition', () => {
  actions.updateComp((comp) => {
    comp.height = 2000
  })
  editorStore.setState({ compOverlayVariant: 2 })
  const variants = [1, 2, 3, 4, 5].map(() => {
    actions.cycleCompOverlayVariant()
    return state().compOverlayVariant
  })
  expect(variants).toEqual([4, 5, 6, 7, 4])
})
