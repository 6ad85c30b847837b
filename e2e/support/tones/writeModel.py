"""Writes the speech model that the tests use: each word is a pair of tones. Run with Debian's python3-onnx:

    /usr/bin/python3 e2e/support/tones/writeModel.py
"""

import json
import math
from pathlib import Path

import numpy as np
from onnx import TensorProto, checker, helper, numpy_helper, save

FOLDER = Path(__file__).parent
TABLE = json.loads((FOLDER / "toneWords.json").read_text(encoding="utf-8"))
WORDS = ["<blk>", *("▁" + word for word in TABLE["words"])]
PAIRS = list(TABLE["words"].values())

# Log energies of a band: a tone is above the first within the sound, and above the second at all.
ABOVE_AVERAGE = 5.0
AUDIBLE = -9.0
BANDS = 80
FRAMES = 5


def band_of(hertz):
    """The engine's bands lie evenly between 20 and 7600 Hz on the mel scale."""
    mel = lambda f: 1127 * math.log(1 + f / 700)
    return round((mel(hertz) - mel(20)) / ((mel(7600) - mel(20)) / (BANDS + 1)) - 1)


def tensor(name, values, kind=np.float32):
    return numpy_helper.from_array(np.asarray(values, dtype=kind), name)


def value(name, shape, kind=TensorProto.FLOAT):
    return helper.make_tensor_value_info(name, kind, shape)


def write(name, nodes, inputs, outputs, constants, metadata):
    model = helper.make_model(
        helper.make_graph(nodes, name, inputs, outputs, constants),
        opset_imports=[helper.make_opsetid("", 13)],
        ir_version=8,
    )
    helper.set_model_props(model, {key: str(entry) for key, entry in metadata.items()})
    checker.check_model(model)
    save(model, FOLDER / f"{name}.onnx")


STATES = [
    ("key", [1, 1, 1]),
    ("attention", [1, 1, 1, 3]),
    ("value1", [1, 1, 1]),
    ("value2", [1, 1, 1]),
    ("convolution1", [1, 4, 1]),
    ("convolution2", [1, 4, 1]),
    ("embedding", [1, 128, 3, 19]),
]

# A word needs both of its tones: 20 with both, -20 with one, 0 for the blank.
weights = np.zeros((len(TABLE["tones"]), len(WORDS)))
bias = np.full(len(WORDS), -60.0)
bias[0] = 0
for number, pair in enumerate(PAIRS, start=1):
    for tone in pair:
        weights[tone, number] = 40

# A warbling tone wanders, so the loudest of five neighbouring bands counts.
near = [[band_of(hertz) + step for step in range(-2, 3)] for hertz in TABLE["tones"]]

write(
    "encoder",
    [
        helper.make_node("ReduceMean", ["x"], ["bands"], axes=[1], keepdims=1),
        helper.make_node("ReduceMean", ["bands"], ["average"], axes=[2], keepdims=1),
        helper.make_node("Gather", ["bands", "near"], ["neighbours"], axis=2),
        helper.make_node("ReduceMax", ["neighbours"], ["loudest"], axes=[3], keepdims=0),
        helper.make_node("Sub", ["loudest", "average"], ["contrast"]),
        helper.make_node("Greater", ["contrast", "above"], ["stands out"]),
        helper.make_node("Greater", ["loudest", "audible"], ["is heard"]),
        helper.make_node("And", ["stands out", "is heard"], ["is there"]),
        helper.make_node("Cast", ["is there"], ["tones"], to=TensorProto.FLOAT),
        helper.make_node("MatMul", ["tones", "weights"], ["sums"]),
        helper.make_node("Add", ["sums", "bias"], ["scores"]),
        *(helper.make_node("Identity", [name], [f"new_{name}"]) for name, _ in STATES),
        helper.make_node("Identity", ["seen"], ["new_seen"]),
    ],
    [value("x", [1, FRAMES, BANDS]), *(value(*state) for state in STATES), value("seen", [1], TensorProto.INT64)],
    [
        value("scores", [1, 1, len(WORDS)]),
        *(value(f"new_{name}", shape) for name, shape in STATES),
        value("new_seen", [1], TensorProto.INT64),
    ],
    [
        tensor("near", near, np.int64),
        tensor("above", ABOVE_AVERAGE),
        tensor("audible", AUDIBLE),
        tensor("weights", weights),
        tensor("bias", bias),
    ],
    {
        "model_type": "zipformer2",
        "T": FRAMES,
        "decode_chunk_len": FRAMES - 1,
        "encoder_dims": 4,
        "cnn_module_kernels": 3,
        "query_head_dims": 1,
        "value_head_dims": 1,
        "num_heads": 1,
        "num_encoder_layers": 1,
        "left_context_len": 1,
    },
)

# The last word can't come again at once, or a long tone would repeat it.
never_again = np.diag([0.0, *([-100.0] * (len(WORDS) - 1))])
write(
    "decoder",
    [
        helper.make_node("Gather", ["y", "last"], ["word"], axis=1),
        helper.make_node("Gather", ["never_again", "word"], ["scores"], axis=0),
    ],
    [value("y", ["paths", 2], TensorProto.INT64)],
    [value("scores", ["paths", len(WORDS)])],
    [tensor("last", 1, np.int64), tensor("never_again", never_again)],
    {"vocab_size": len(WORDS), "context_size": 2},
)

write(
    "joiner",
    [helper.make_node("Add", ["heard", "before"], ["scores"])],
    [value("heard", ["paths", len(WORDS)]), value("before", ["paths", len(WORDS)])],
    [value("scores", ["paths", len(WORDS)])],
    [],
    {"joiner_dim": len(WORDS)},
)

tokens = "".join(f"{word} {number}\n" for number, word in enumerate(WORDS))
(FOLDER / "tokens.txt").write_text(tokens, encoding="utf-8")
vocabulary = "".join(f"{word}\t{len(word)}\n" for word in WORDS)
(FOLDER / "bpe.vocab").write_text(vocabulary, encoding="utf-8")
